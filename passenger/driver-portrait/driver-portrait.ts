import {page} from '../../shared/page-scope.ts';
import type {DriverPortrait, RideRecord} from '../../shared/records.ts';
import {says} from '../../shared/shown-text.ts';
import {steadyNow} from '../../shared/steady-clock.ts';

const RETRY = 10_000; // ms after an answer without a photo

const PHOTO_LIMIT = 108_000; // characters

/** Everything that one photo belongs to. A photo is never shown for anybody else. */
interface Portrayed {
  key: string;
  session: string | null;
  user: string | undefined;
}

/** Shows who is coming wherever the page has room for a face: the initials at once, the photo when there is one. */
export function createDriverPortrait() {
  let portrayed: Portrayed | null = null;
  let photo = '';
  let pending = false;
  let retryAt = 0;
  let painted: {name: string; photo: string} | null = null;

  /** On the page since it was loaded. */
  let places: HTMLElement[] | null = null;

  function begin(next: Portrayed | null): void {
    portrayed = next;
    photo = '';
    pending = false;
    retryAt = 0;
  }

  async function ask({id, driver, times}: RideRecord): Promise<void> {
    const asked = portrayed;
    const {api} = page;
    const revision = driver?.portrait_revision;
    if (!api || !asked?.user || !driver?.id || !times.assigned_at || !revision) return;

    pending = true;
    const query = new URLSearchParams({driver_id: driver.id, assigned_at: times.assigned_at, revision});
    const answer = await api
      .get<DriverPortrait>(`/api/rides/${encodeURIComponent(id)}/driver-portrait?${query}`)
      .catch(() => null);
    if (portrayed !== asked) return; // somebody else is coming, or nobody
    pending = false;
    retryAt = steadyNow() + RETRY;
    const sameSession = page.api?.sessionIdentity === asked.session && page.api?.user?.id === asked.user;
    if (!sameSession || answer?.revision !== revision || !isPhoto(answer.photo)) return;
    photo = answer.photo;
    paint(nameOf(driver), photo);
  }

  function paint(name: string, photo: string): void {
    if (painted?.name === name && painted.photo === photo) return;
    painted = {name, photo};
    places ??= [...document.querySelectorAll<HTMLElement>('[data-driver-portrait]')];
    for (const place of places) {
      place.hidden = !name;
      write(place.querySelector('[data-driver-name]'), name);
      write(place.querySelector('[data-driver-initial]'), initialsOf(name));
      const image = place.querySelector('img');
      if (!image) continue;
      image.hidden = !photo;
      if (!photo) image.removeAttribute('src');
      else if (image.getAttribute('src') !== photo) image.src = photo;
    }
  }

  function clear(): void {
    begin(null);
    paint('', '');
  }

  return {
    /** Takes every live record; a photo that did not come is asked for again by a later one. */
    set(ride: RideRecord): void {
      const {id, status, driver, times} = ride;
      if (!driver || !['assigned', 'waiting', 'in_progress'].includes(status)) {
        clear();
        return;
      }
      const user = page.api?.user?.id;
      const session = page.api?.sessionIdentity ?? null;
      const key = JSON.stringify([user, id, driver.id, times?.assigned_at, driver.portrait_revision]);
      if (portrayed?.key !== key || portrayed.session !== session) begin({key, session, user});
      paint(nameOf(driver), photo);
      if (!photo && !pending && steadyNow() >= retryAt) void ask(ride);
    },
    clear,
  };
}

const nameOf = ({name}: {name?: string}) => name?.trim() || 'Шофьор';

const initialsOf = (name: string) =>
  name
    .split(/\s+/)
    .slice(0, 2)
    .map(word => [...word][0] ?? '')
    .join('');

const isPhoto = (photo: unknown): photo is string =>
  typeof photo === 'string' && photo.startsWith('data:image/png;base64,') && photo.length < PHOTO_LIMIT;

function write(element: Element | null, text: string): void {
  if (element && !says(element, text)) element.textContent = text;
}
