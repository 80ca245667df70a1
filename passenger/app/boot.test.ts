// @vitest-environment happy-dom

import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {whenReconnected} from '../../shared/connection.ts';
import {page as scope} from '../../shared/page-scope.ts';
import {rememberUnderWay} from '../head/under-way.ts';
import {bindWakeUps, boot} from './boot.ts';
import {requestInitialPickup} from './home/pickup.ts';
import {currentRide, forgetRides, scheduledRides} from './ride/known-rides.ts';
import {openRide, ride, tellRides, visible} from './ride/ride.fixture.ts';
import {renderRide} from './ride/ride-status.ts';
import {SESSION_CHANGES, text} from './shell.fixture.ts';
import {shell} from './state.ts';

vi.mock('./home/pickup.ts', {spy: true});

let page: ReturnType<typeof openRide>;
/**
 * One entry for each line that boot opens, in order. `open` is the callback boot passed in:
 * calling it with true or false plays a line that opens or closes.
 */
let sockets: {connect: () => void; close: () => void; subscribeRide: () => void; open: (connected: boolean) => void}[];

beforeEach(() => {
  // The clock has to be replaced before boot runs, since its limits and pauses are timers set
  // during the start.
  vi.useFakeTimers();
  vi.clearAllMocks();
  vi.mocked(requestInitialPickup).mockImplementation(() => {});
  sockets = [];
  page = openRide();
  // connect does nothing here, so a line stays silent until a test reports on it through `open`.
  scope.createWs = (_api, _hear, open = () => {}) => {
    const socket = {connect: vi.fn(), close: vi.fn(), subscribeRide: vi.fn(), open};
    sockets.push(socket);
    return Object.assign(socket, {send: () => true, unsubscribeRide: vi.fn(), connected: true});
  };
});
afterEach(() => {
  vi.useRealTimers();
  delete scope.createWs;
});

/**
 * A missing button gives undefined, which is not false, so this is true only for a button that
 * exists and is enabled.
 */
const booking = () => document.querySelector<HTMLButtonElement>('#btn-where')?.disabled === false;
const active = () => page.request('/api/rides/active');
const told = (...rides: Parameters<typeof tellRides>[1]) => tellRides(page, rides);
const PLANNED = ride({id: 'tomorrow', scheduled_for: '2099-06-01T04:30:00Z', scheduled_pending: true});

test('without a ride, booking opens and the pickup is looked for', async () => {
  const started = boot();
  expect(booking()).toBe(false);
  await active().answer(null);
  expect([booking(), shell.passengerBootReady]).toEqual([true, false]); // the history is still on its way
  await told(PLANNED);
  await started;
  expect(requestInitialPickup).toHaveBeenCalled();
  expect([shell.passengerBootReady, visible(), text('sched-banner-holder')]).toEqual([
    true,
    's-home',
    expect.stringContaining('Мол Пловдив'),
  ]);
});

test('a live ride is followed and shown, and read again once its events can arrive', async () => {
  const started = boot();
  await told(ride({version: 1}));
  await started;
  expect(visible()).toBe('s-searching');
  expect(sockets[0]?.subscribeRide).toHaveBeenCalledExactlyOnceWith('r1');
  expect(requestInitialPickup).not.toHaveBeenCalled();

  // The socket has not reported itself open, so the connection handler starts no check; the second
  // reading comes from the passing of time alone.
  await vi.advanceTimersByTimeAsync(1000); // a driver has accepted before the subscription
  await told(ride({version: 2, status: 'assigned'}));
  expect(visible()).toBe('s-active');
});

test.each(SESSION_CHANGES)('after %s neither an answer nor a failure shows anything', async (_, change) => {
  // Both ways out of the request are tried, because boot asks whether it is still current
  // separately after an answer and in its catch. Without the second question a changed session
  // would be shown the retry button.
  for (const outcome of ['answer', 'refuse'] as const) {
    page = openRide();
    const started = boot();
    change(page.session);
    await (outcome === 'answer' ? active().answer(ride()) : active().refuse());
    await started;
    expect([currentRide, text('boot-retry'), shell.passengerBootReady]).toEqual([null, null, false]);
  }
});

test('a start that fails during a ride says that the ride is not lost', async () => {
  const notice = 'Приетата поръчка остава в сила и без връзка.';
  for (const underWay of [false, true]) {
    page = openRide();
    rememberUnderWay(underWay);
    const started = boot();
    await active().refuse();
    await started;
    expect(text('sched-banner-holder')?.includes(notice)).toBe(underWay);
  }
});

test('a ride that ended while the page was closed is not spoken of any more', async () => {
  // Two ways for the mark of a ride under way to lose its meaning: a start that succeeds and finds
  // no current ride clears it, or four hours (4 × 3,600,000 ms) pass with the start unanswered.
  for (const meanwhile of [() => told(PLANNED), () => vi.advanceTimersByTimeAsync(4 * 3_600_000)]) {
    page = openRide();
    renderRide(ride({status: 'assigned'}));
    // Drops the rides held in memory, as closing the page would, so that the next start has only
    // the remembered mark to go by.
    forgetRides();
    void boot();
    await meanwhile(); // the service has no ride to tell of, or nobody has looked for hours
    const started = boot();
    await active().refuse();
    await started;
    expect(text('sched-banner-holder')).not.toContain('Приетата поръчка');
  }
});

test('a second start overtakes the first, with its socket and its late answer', async () => {
  const first = boot();
  const late = active();
  void boot();
  expect(sockets[0]?.close).toHaveBeenCalled();
  // The second start has raised the generation, so the first one drops this answer without showing
  // the ride and without reporting a failure.
  await late.answer(ride({id: 'old'}));
  await first;
  expect([currentRide, text('boot-retry')]).toEqual([null, null]);
  await active().answer(ride({id: 'new'}));
  expect(currentRide?.id).toBe('new');
});

test('a ride event that arrives during the check is newer than its answer', async () => {
  const started = boot();
  // Rendering raises the ride revision that boot noted when it began. The answer with version 2 is
  // therefore not rendered over version 3, yet the start still runs to its end and reports itself
  // ready.
  renderRide(ride({status: 'waiting', version: 3}));
  await told(ride({status: 'assigned', version: 2}));
  await started;
  expect([currentRide?.status, shell.passengerBootReady]).toEqual(['waiting', true]);
});

test('a check that takes too long says so, and starts again by itself when the service is back', async () => {
  bindWakeUps();
  const started = boot();
  // Exactly the limit that boot sets for reading the active ride.
  await vi.advanceTimersByTimeAsync(8000);
  await started;
  expect(text('sched-banner-holder')).toContain('Проверката на поръчката отнема повече време.');
  expect(booking()).toBe(false);

  const {length} = page.requests;
  page.show('s-menu');
  sockets[0]?.open(true);
  // A failed start is repeated only while home is visible. As the first opening with no ride
  // known, this one does not ask for the rides either, so no request goes out.
  expect(page.requests).toHaveLength(length);
  page.show('s-home');
  // The line was already open, so nothing is announced and the handler calls startAgain directly.
  // Eight seconds have passed since the start, more than the pause of two, so it runs at once.
  sockets[0]?.open(true);
  await told();
  expect([booking(), text('boot-retry')]).toEqual([true, null]);
});

test('a start that failed although the line stood is tried again when the page is seen again', async () => {
  bindWakeUps();
  const started = boot();
  sockets[0]?.open(true);
  await active().refuse();
  await started;
  await vi.advanceTimersByTimeAsync(60_000);
  // Time alone does not repeat a failed start: the line opened before the failure, and nothing has
  // happened since to trigger another try.
  expect([sockets.length, booking()]).toEqual([1, false]);
  sockets[0]?.open(true);
  await told();
  expect([booking(), text('boot-retry')]).toEqual([true, null]);
});

test('whoever lost something hears of each line that opens, and of none that was open all along', async () => {
  const back = vi.fn();
  whenReconnected(back);
  // Plays a series of reports on the newest line and returns how often the listener was called
  // during that series alone.
  const tell = (...reports: boolean[]) => {
    back.mockClear();
    for (const connected of reports) sockets.at(-1)?.open(connected);
    return back.mock.calls.length;
  };
  void boot();
  expect(tell(true, true)).toBe(1);
  // `lineLost` in boot.ts is not set back once it is true, so this holds only while no earlier
  // test in this file has reported a closed line.
  expect(back).toHaveBeenCalledWith(false); // nothing was lost yet
  // The line is already open from the call before, so of the four reports only the true that
  // follows false counts as an opening.
  expect(tell(true, false, true, true)).toBe(1);
  expect(back).toHaveBeenCalledWith(true);
  expect(tell(false)).toBe(0);
  void boot(); // the passenger tries again
  // A new start has a new line with its own memory of being open, so its first report counts again
  // although the old line had been open before.
  expect(tell(true, true)).toBe(1);
});

test('a passenger who rode after a start that had failed can order again', async () => {
  bindWakeUps();
  const started = boot();
  await active().refuse();
  await started;
  renderRide(ride({version: 1})); // a live event told of it
  renderRide(ride({version: 2, status: 'cancelled'}));
  expect(text('boot-retry')).not.toBeNull();
  // Coming back to home asks for a new start, but two seconds must lie between starts: at 1900 ms
  // there is still one socket, and the last 100 ms let the waiting timer fire.
  await vi.advanceTimersByTimeAsync(1900);
  expect(sockets).toHaveLength(1); // a server in trouble is not asked all the time
  await vi.advanceTimersByTimeAsync(100);
  await told();
  expect([visible(), booking(), text('boot-retry')]).toEqual(['s-home', true, null]);
});

test('a ride history that never comes keeps nobody from ordering, and a failed one is asked for again', async () => {
  const started = boot();
  await active().answer(null);
  // The limit for the history ends the waiting, not the request, so booking is ready while the
  // request goes on until it fails by itself at 12 seconds.
  await vi.advanceTimersByTimeAsync(8000);
  await started;
  expect(shell.passengerBootReady).toBe(true);
  await vi.advanceTimersByTimeAsync(4000); // the request itself has ended too
  expect(text('recent-list')).toContain('не се заредиха');
  await vi.advanceTimersByTimeAsync(2000);
  await told(PLANNED);
  expect([...scheduledRides.keys()]).toEqual(['tomorrow']);
  expect(sockets[0]?.subscribeRide).toHaveBeenCalledWith('tomorrow');
});

test('a ride in a status of a newer server is told of on home, and everything else goes on', async () => {
  const started = boot();
  // The cast gets a status past the type checker that the app does not know. boot renders such a
  // ride and then goes on as if there were none, which is why booking opens.
  await active().answer(ride({status: 'teleporting' as 'searching'}));
  await told();
  await started;
  expect([visible(), booking()]).toEqual(['s-home', true]);
  expect(text('sched-banner-holder')).toContain('Обнови приложението');
});
