// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../shared/page-scope.ts';
import {ask} from '../app/ask.ts';
import {position, settled} from '../app/shell.fixture.ts';
import {shell} from '../app/state.ts';
import {openAssigned, PICKED_UP} from './ride-extras.fixture.ts';
import {createRiderLocation} from './rider-location.ts';

const PATH = '/api/rides/r1/rider-location';
let opened: ReturnType<typeof openAssigned>;
let location: ReturnType<typeof createRiderLocation>;
let here: (position: GeolocationPosition) => void;
let nowhere: () => void;

beforeEach(() => {
  // The stub hands out no positions of its own. It keeps the two callbacks of the watch, and a
  // test calls `here` or `nowhere` when it wants a position or a failure.
  vi.stubGlobal('navigator', {
    geolocation: {
      clearWatch: vi.fn(),
      watchPosition(found: typeof here, failed: typeof nowhere) {
        [here, nowhere] = [found, failed];
        return 7;
      },
    },
  });
  opened = openAssigned();
  // A new one for each test, apart from the one that index.ts creates when it is loaded, so no
  // share is carried over.
  location = createRiderLocation();
  location.configure({ask, shell});
  location.setRide(PICKED_UP);
});
afterEach(() => {
  // Stopped while the stub is still in place, as the watch was begun on it.
  location.stop();
  vi.unstubAllGlobals();
});

const button = () => document.getElementById('share-pickup-location') as HTMLButtonElement;
const asked = () => opened.requests.map(({method}) => method);

/**
 * Leaves the first sample under way: its POST is asked but not yet answered.
 */
async function share() {
  button().click();
  here(position(12));
  await settled();
}

test('the driver learns where the passenger waits', async () => {
  await share();
  // The first sample is still unanswered, so this position adds no request, and the body checked
  // below has the accuracy 12 and not 9.
  here(position(9)); // one sample at a time
  const sample = opened.request(PATH, 'POST');
  expect(sample.body).toMatchObject({
    lat: 42.1437,
    accuracy: 12,
    driver_id: 'd1',
    assigned_at: PICKED_UP.times.assigned_at,
  });
  await sample.answer({ok: true});
  expect([asked(), button().textContent, button().ariaPressed]).toEqual([
    ['POST'],
    'Споделяш къде чакаш · Спри',
    'true',
  ]);
});

test('a position is dated by the clock of the service, which takes no old ones', async () => {
  // The service is ten minutes ahead of the phone, and the time sent has to be later than that of
  // the position by just this much.
  page.serviceAhead = 600_000;
  button().click();
  const fix = position(12);
  here(fix);
  // The page object is shared with other tests. The sample has its date by now, so this can go
  // before anything is checked.
  delete page.serviceAhead;
  const {observed_at} = opened.request(PATH, 'POST').body as {observed_at: string};
  expect(Date.parse(observed_at) - fix.timestamp).toBe(600_000);
});

// One is recent but too vague, the other precise but too old. Neither is sent, and the share stays
// on, waiting for a better one.
test.each([
  ['a vague', position(150)],
  ['an old', position(10, {age: 25_000})],
])('%s position is not sent', (_, fix) => {
  button().click();
  here(fix);
  expect([asked(), button().textContent]).toEqual([[], 'Определяме къде чакаш · Спри']);
});

// The sample has been answered before the end comes, so a single DELETE is enough. The button
// stays visible and can start a new share.
test.each<[string, () => void]>([
  ['a tap', () => button().click()],
  ['the car’s arrival', () => location.setRide({...PICKED_UP, status: 'waiting'})],
  ['another driver', () => location.setRide({...PICKED_UP, driver: {id: 'd2'}})],
  ['a page that is left', () => window.dispatchEvent(new Event('pagehide'))],
  ['a phone that gives no position', () => nowhere()],
])('%s ends it and takes the position off the server', async (_, end) => {
  await share();
  await opened.request(PATH, 'POST').answer({ok: true});
  end();
  expect([asked(), button().hidden, button().ariaPressed]).toEqual([['POST', 'DELETE'], false, 'false']);
});

test('a sample that was under way is taken off as well', async () => {
  await share();
  button().click();
  expect(asked()).toEqual(['POST', 'DELETE']);
  // The first DELETE went out while the sample was still on its way and may have come before it,
  // so the late answer brings a second one.
  await opened.request(PATH, 'POST').answer({ok: true});
  expect(asked()).toEqual(['POST', 'DELETE', 'DELETE']);
});

test('but not from under a share that has begun since', async () => {
  await share();
  button().click();
  // This tap begins a new share before the old sample is answered. A DELETE for that sample would
  // now take away the new share's position, so none follows until the share itself is ended.
  button().click();
  await opened.request(PATH, 'POST').answer({ok: true});
  expect(asked()).toEqual(['POST', 'DELETE']);
  button().click();
  expect(asked()).toEqual(['POST', 'DELETE', 'DELETE']);
});

test('a server that refuses ends it; one that cannot be reached does not', async () => {
  await share();
  // A failure without a status means that nobody answered: the share stays on and says that the
  // position is not current.
  await opened.request(PATH, 'POST').refuse();
  expect([button().textContent, button().ariaPressed]).toEqual(['Няма актуална позиция · Опитай пак', 'true']);
  here(position(12));
  // With a status the server has answered and refused, so the share ends and the position is taken
  // off.
  await opened.request(PATH, 'POST').refuse(Object.assign(new Error(), {status: 409}));
  expect([asked(), button().ariaPressed]).toEqual([['POST', 'POST', 'DELETE'], 'false']);
});

test('who is on the way already waits for nobody', () => {
  // The passenger is in the car, so the button is hidden altogether, unlike after the car's
  // arrival, where it stays.
  location.setRide({...PICKED_UP, status: 'in_progress'});
  expect(button().hidden).toBe(true);
});
