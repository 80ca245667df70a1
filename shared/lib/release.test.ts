// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {ostrelAssetUrl, type ReleaseWatch, watchClientVersion} from './release.ts';
import {inFlight} from './token-refresh.ts';

/**
 * Versions have to be 20 lowercase hex digits; a page with any other value would not be watched at
 * all.
 */
const OLD = '0123456789abcdef0123';
const NEW = 'fedcba9876543210fedc';
const MINUTE = 60_000;

const root = document.documentElement;
const enter = vi.fn();
let watch: ReleaseWatch | undefined;
let newest: unknown;
let server: ReturnType<typeof vi.fn>;
let hidden = false;

beforeEach(() => {
  vi.useFakeTimers();
  root.dataset['assetVersion'] = OLD;
  newest = NEW;
  // `newest` is read at each request, so a test can bring out a release between two checks. Each
  // call also needs a new response, since a body can be read once.
  server = vi.fn(async () => Response.json({version: newest}));
  vi.stubGlobal('fetch', server);
  vi.spyOn(document, 'hidden', 'get').mockImplementation(() => hidden);
  vi.spyOn(Element.prototype, 'getClientRects').mockReturnValue([{}] as unknown as DOMRectList);
});

afterEach(() => {
  // An open watch would keep its timer and its window listeners, and would answer the events of
  // the next test.
  watch?.close();
  vi.useRealTimers();
  vi.restoreAllMocks();
  enter.mockClear();
  // The release a tab has entered is remembered here; left over, it would stop the next test from
  // entering the same one.
  sessionStorage.clear();
  document.body.innerHTML = '';
  delete root.dataset['installedWebBaseline'];
  hidden = false;
  inFlight.count = 0;
});

async function watching(isBusy = () => false) {
  watch = watchClientVersion({isBusy}, enter);
  // Ten milliseconds let the first check finish but stay far from the next timed one.
  await vi.advanceTimersByTimeAsync(10);
}

test('only public files of the release carry its version', () => {
  // "/apiary.json" begins like "/api" but is not under that folder, so it is stamped.
  const stamped = ['/shared/icons.svg', '/models/car.glb', '/apiary.json'];
  const bare = [
    '/api/rides.json',
    '/map-tiles/1/2/3.png',
    '//elsewhere.bg/a.js',
    'shared/a.js',
    '/a.js?x=1',
    '/a.svg#car',
    '/A.PNG',
    '/page.html',
  ];
  expect(stamped.map(ostrelAssetUrl)).toEqual(stamped.map(path => `${path}?v=${OLD}`));
  expect(bare.map(ostrelAssetUrl)).toEqual(bare);
  // Uppercase digits do not make a valid version, so the addresses stay bare.
  root.dataset['assetVersion'] = OLD.toUpperCase();
  expect(stamped.map(ostrelAssetUrl)).toEqual(stamped);
});

test('an idle page enters a new release, and no tab enters the same one twice', async () => {
  await watching();
  expect(enter).toHaveBeenCalledExactlyOnceWith(expect.stringContaining(`__app_version=${NEW}`));

  await watching(); // a cache served the old page again
  await vi.advanceTimersByTimeAsync(3 * MINUTE);
  expect(enter).toHaveBeenCalledTimes(1);

  // Versions are compared for being different, not for age, so the former value serves as the next
  // release.
  newest = OLD;
  root.dataset['assetVersion'] = NEW; // arrived: the next release may follow
  await watching();
  expect(enter).toHaveBeenCalledTimes(2);
});

test.each([
  {answer: 'the version of the page', version: OLD},
  {answer: 'the baseline of the installed package', version: NEW, baseline: NEW},
  {answer: 'no version', version: '<html>'},
])('$answer reloads nothing', async ({version, baseline}) => {
  if (baseline) root.dataset['installedWebBaseline'] = baseline;
  newest = version;
  await watching();
  // The second request shows that an answer with nothing to enter does not end the timed checks.
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(server).toHaveBeenCalledTimes(2);
  expect(enter).not.toHaveBeenCalled();
});

test.each([
  {what: 'a ride', block: () => () => undefined},
  {
    what: 'a request',
    block: () => {
      inFlight.count = 1;
      return () => {
        inFlight.count = 0;
      };
    },
  },
  {
    what: 'an open dialog',
    block: () => {
      const dialog = document.body.appendChild(document.createElement('dialog'));
      dialog.show();
      return () => dialog.close();
    },
  },
])('a new release waits for $what to end and takes the next screen change', async ({what, block}) => {
  let busy = what === 'a ride';
  const release = block();
  await watching(() => busy);
  expect(enter).not.toHaveBeenCalled();

  busy = false;
  release();
  // `screenchange` starts a check only while a release is pending, so entering within 10 ms shows
  // that the blocked one was remembered.
  document.dispatchEvent(new CustomEvent('screenchange'));
  await vi.advanceTimersByTimeAsync(10);
  expect(enter).toHaveBeenCalledTimes(1);
});

test.each([
  {
    undone: 'typed back',
    // No event follows this change, so the field's present value has to be read when the check
    // comes.
    undo: (field: HTMLInputElement) => {
      field.value = 'Мария';
    },
  },
  {
    undone: 'hidden',
    undo: (field: HTMLInputElement) => {
      field.hidden = true;
    },
  },
  {undone: 'reset with its form', undo: (field: HTMLInputElement) => field.form?.reset()},
])('an unsent edit holds the release back until it is $undone', async ({undo}) => {
  document.body.innerHTML = '<form><input value="Мария"></form>';
  const field = document.querySelector('input') ?? document.createElement('input');
  // The page starts up to date, so the edit is already there when the new release appears a minute
  // later.
  newest = OLD;
  await watching();
  // Setting a value from a script fires no events, so those of real typing are sent by hand.
  field.dispatchEvent(new Event('focusin', {bubbles: true}));
  field.value = 'Мари';
  field.dispatchEvent(new Event('input', {bubbles: true}));

  newest = NEW;
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(enter).not.toHaveBeenCalled();
  undo(field);
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(enter).toHaveBeenCalledTimes(1);
});

test.each([
  ['window', 'focus'],
  ['window', 'online'],
  ['window', 'pageshow'],
  ['window', 'ostrel-native-resume'],
  ['document', 'visibilitychange'],
] as const)('a release that had to wait is looked at again when the %s says %s', async (where, event) => {
  let busy = true;
  await watching(() => busy);
  busy = false;
  (where === 'window' ? window : document).dispatchEvent(new Event(event));
  // The next timed check is almost a minute away, so a reload now can come only from the event.
  await vi.advanceTimersByTimeAsync(10);
  expect(enter).toHaveBeenCalledTimes(1);
});

test.each(['pagehide', 'offline', 'visibilitychange'])('%s takes back a question that is on its way', async event => {
  let answer = (_response: Response) => {};
  // The first request stays open until the test calls `answer`.
  server.mockImplementationOnce(() => new Promise(resolve => (answer = resolve)));
  await watching();
  hidden = event === 'visibilitychange';
  (hidden ? document : window).dispatchEvent(new Event(event));
  // In view again before the answer arrives, the page counts as idle, so nothing but the cancelled
  // check can hold the reload back.
  hidden = false;
  answer(Response.json({version: NEW}));
  await vi.advanceTimersByTimeAsync(10);
  expect(enter).not.toHaveBeenCalled();
});

test.each(['hidden', 'offline'])('a page that is %s asks nothing until that has passed', async how => {
  newest = OLD;
  await watching();
  const away = (value: boolean) => {
    if (how === 'hidden') hidden = value;
    else vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(!value);
    const [target, event] = how === 'hidden' ? [document, 'visibilitychange'] : [window, value ? 'offline' : 'online'];
    target.dispatchEvent(new Event(event));
  };
  away(true);
  await vi.advanceTimersByTimeAsync(5 * MINUTE);
  // The timed check that comes due while away returns without setting another, so the count stays
  // at the first request.
  expect(server).toHaveBeenCalledTimes(1);

  away(false);
  await vi.advanceTimersByTimeAsync(MINUTE);
  // Three requests: the first, one on the event of coming back, and one from the timer which that
  // check set again.
  expect(server).toHaveBeenCalledTimes(3);
});

test('a server that never answers is asked once, not once a minute', async () => {
  // This request ignores its abort. After 5 s the check gives up with no version, but `unanswered`
  // stays set, so later checks only put themselves off and `check` answers false.
  server.mockImplementation(() => new Promise(() => {}));
  await watching();
  await vi.advanceTimersByTimeAsync(3 * MINUTE);
  expect(server).toHaveBeenCalledTimes(1);
  expect(await watch?.check()).toBe(false);
});
