import {growingPauses} from '../../shared/connection.ts';
import {inTime} from '../../shared/in-time.ts';
import {whenIdle} from '../../shared/late-script.ts';
import {$$} from '../../shared/lib/page.ts';
import {page} from '../../shared/page-scope.ts';

/* The scripts and sheets that the first screen does without. The page marks their places with links. */

const missing = () => $$<HTMLLinkElement>('link[rel^="soon-"]');
export const isRestMissing = (): boolean => missing().length > 0;

/** Without these there is nothing to show of a ride that has a driver; it can do without the others. */
const RIDE_SCREEN = ['/active-ride.js', '/active-ride.css'];
export const isRideScreenMissing = (): boolean =>
  missing().some(({href}) => RIDE_SCREEN.includes(new URL(href, location.href).pathname));

let coming: Promise<void> | null = null;

/** Settles when they are there, or could not come; those that are missing are fetched again by the next call. */
export function fetchRestOfPage(): Promise<void> {
  const parts = () => missing().map(mark => inTime(bring(mark)).catch(() => undefined));
  coming ??= Promise.all(parts()).then(() => {
    coming = null;
    meetExpected();
  });
  return coming;
}

const pause = growingPauses(1000);
let pausing = false;

/** For whoever looks again and again whether the rest is there: what a server refuses is asked for ever more slowly. */
export function keepFetchingRest(): void {
  if (pausing) return;
  pausing = true;
  void fetchRestOfPage();
  void pause().then(() => {
    pausing = false;
  });
}

/** Leaves network and processor to the first screen until it stands. */
export function fetchRestAfterStart(): void {
  const fetchRest = () => whenIdle(() => void fetchRestOfPage());
  if (document.readyState === 'complete') fetchRest();
  else addEventListener('load', fetchRest, {once: true});
}

/** Asked for and neither here nor lost. One that only hangs is not asked for twice: both would run in the end. */
const asked = new WeakMap<HTMLLinkElement, Promise<unknown>>();

/** Some browsers keep the failure of a script or sheet; only a whole one takes its place. */
const lost = new WeakSet<HTMLLinkElement>();

function bring(mark: HTMLLinkElement): Promise<unknown> {
  const known = asked.get(mark);
  if (known) return known;
  const part =
    mark.rel === 'soon-script'
      ? Object.assign(document.createElement('script'), {src: mark.href}) // one that hangs must not hold up the others
      : Object.assign(document.createElement('link'), {rel: 'stylesheet', href: mark.href});
  const run = () =>
    new Promise((resolve, reject) => {
      part.onload = resolve;
      part.onerror = reject;
      mark.after(part);
    });
  const loaded = lost.has(mark) && page.fetchWhole ? page.fetchWhole(mark.href).then(run) : run();
  const settled = loaded.then(
    () => {
      mark.remove();
      if (!coming) meetExpected(); // later than anybody waited for it
    },
    () => {
      lost.add(mark);
      asked.delete(mark);
      part.remove();
    },
  );
  asked.set(mark, settled);
  return settled;
}

const expected = new Set<() => boolean>();

function meetExpected(): void {
  for (const meet of expected) if (meet()) expected.delete(meet);
}

/** Does the work as soon as a script has published the name. */
export function whenPublished<Name extends keyof PageNames>(
  name: Name,
  work: (part: NonNullable<PageNames[Name]>) => void,
): void {
  const meet = () => {
    const part = page[name];
    if (part) work(part);
    return Boolean(part);
  };
  if (!meet()) expected.add(meet);
}
