// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import type {DriverPortrait, RideRecord} from '../../shared/records.ts';
import {createDriverPortrait} from './driver-portrait.ts';

/**
 * The check of a photo looks at this prefix and the length, not at the image, so `face` after it
 * will do.
 */
const PNG = 'data:image/png;base64,';

/**
 * `driver` is laid over the default driver, and null leaves the ride without one. The slash in the
 * id shows that the path is encoded: `r/1` is asked for as `r%2F1`.
 */
const ride = (driver: object | null = {}, change: object = {}) =>
  ({
    id: 'r/1',
    status: 'assigned',
    driver: driver && {id: 'd1', name: 'Георги Димитров Петров', portrait_revision: 'p1', ...driver},
    times: {assigned_at: '2026-06-01T09:01:00.000Z'},
    ...change,
  }) as RideRecord;

/** The server's answers, given when the test says so. */
let answers: ((answer: DriverPortrait | null) => void)[] = [];
/**
 * Paths in the order of asking; each index matches the one in `answers`.
 */
let asked: string[] = [];
let portrait: ReturnType<typeof createDriverPortrait>;

async function answer(at: number, photo: string, revision = 'p1') {
  answers[at]?.({revision, photo});
  // Gives the promise steps behind `get` time to run, so that `ask` has dealt with the answer
  // before the test looks.
  await new Promise(resolve => process.nextTick(resolve));
}

beforeEach(() => {
  answers = [];
  asked = [];
  // Only the clocks are faked: time stands still until a test moves it, while promises go on by
  // themselves.
  vi.useFakeTimers({toFake: ['Date', 'performance'], now: 0});
  // The second place has neither a name nor an image, so painting must cope with missing parts.
  document.body.innerHTML = `<p data-driver-portrait><b data-driver-name></b><i data-driver-initial></i><img></p>
    <p data-driver-portrait><i data-driver-initial></i></p>`;
  const get = (path: string) => {
    asked.push(path);
    return new Promise(resolve => answers.push(resolve));
  };
  Object.assign(globalThis, {api: {user: {id: 'u1'}, sessionIdentity: 'one', get}});
  // Made anew for each test, because a portrait keeps the elements that it found at its first
  // paint.
  portrait = createDriverPortrait();
});

/** Name, initials and photo of the first place; null when it is hidden. */
function shown() {
  const [place, other] = document.querySelectorAll<HTMLElement>('[data-driver-portrait]');
  expect(other?.hidden).toBe(place?.hidden);
  const image = place?.querySelector('img');
  if (place?.hidden) return null;
  return [place?.querySelector('b')?.textContent, other?.textContent, image?.hidden ? '' : image?.getAttribute('src')];
}

test('the driver is there by initials at once, and by photo when it comes', async () => {
  portrait.set(ride());
  expect(shown()).toEqual(['Георги Димитров Петров', 'ГД', '']);
  // The same record again, while the first request is still open, must not send a second one.
  portrait.set(ride());
  expect(asked).toEqual([
    '/api/rides/r%2F1/driver-portrait?driver_id=d1&assigned_at=2026-06-01T09%3A01%3A00.000Z&revision=p1',
  ]);
  await answer(0, `${PNG}face`);
  expect(shown()?.[2]).toBe(`${PNG}face`);
  portrait.set(ride({}, {status: 'completed'}));
  expect(shown()).toBeNull();
});

test('a driver without a name or a portrait is one driver all the same', () => {
  portrait.set(ride({name: undefined, portrait_revision: undefined}));
  expect(shown()).toEqual(['Шофьор', 'Ш', '']);
  expect(asked).toEqual([]);
});

// The second photo is exactly 108 000 characters long, the first length that is refused.
test.each([
  ['an address elsewhere', 'https://example.com/face.png', 'p1'],
  ['too large', PNG.padEnd(108_000, 'A'), 'p1'],
  ['of another portrait', `${PNG}face`, 'p0'],
])('a photo that is %s is not shown, and asked for again ten seconds later', async (_, photo, revision) => {
  portrait.set(ride());
  await answer(0, photo, revision);
  expect(shown()?.[2]).toBe('');
  vi.advanceTimersByTime(9_999);
  portrait.set(ride());
  expect(asked.length).toBe(1);
  // 9 999 + 1 makes the full 10 000 ms, and asking is allowed from that very moment.
  vi.advanceTimersByTime(1);
  portrait.set(ride());
  expect(asked.length).toBe(2);
});

// Signing in sets no new record, so there the session check after the answer must drop the photo.
// In the other rows the portrayed driver was replaced or cleared before the answer came.
test.each<[string, () => void]>([
  ['another driver comes', () => portrait.set(ride({id: 'd2', name: 'Ана'}))],
  ['the driver has a new portrait', () => portrait.set(ride({portrait_revision: 'p2'}))],
  ['somebody else signs in', () => Object.assign(globalThis, {api: {user: {id: 'u2'}, sessionIdentity: 'two'}})],
  ['the ride screen is left', () => portrait.clear()],
])('a photo that arrives after %s is not shown', async (_, happens) => {
  portrait.set(ride());
  happens();
  await answer(0, `${PNG}face`);
  expect(shown()?.[2] ?? '').toBe('');
});
