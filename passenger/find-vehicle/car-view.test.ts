/*
 * Drives the life of the drawn car by hand, with plain objects in place of the module and the
 * view. Each test calls `sync`, then settles the recorded loads and fires the view's events in the
 * order it needs.
 */
import {expect, test, vi} from 'vitest';
import {createVisualLifecycle, type InspectionEvents} from './car-view.ts';

function drawing() {
  // `active` is read by the life cycle, `picture` is written by it through `fallback`.
  const state = {active: true, picture: true};
  const views: {events: InspectionEvents; destroy: () => void; setTheme: () => void}[] = [];
  const loads: {resolve(): void; reject(): void}[] = [];
  const car = createVisualLifecycle({
    active: () => state.active,
    load: () => new Promise<void>((resolve, reject) => loads.push({resolve, reject})),
    mount(_, events) {
      const view = {events, destroy: vi.fn(), setTheme: vi.fn(), setRunning() {}};
      views.push(view);
      return view;
    },
    fallback(picture) {
      state.picture = picture;
    },
  });
  // A timer runs after the waiting promise steps, so `draw` is past its `await` by then.
  const settle = () => new Promise(resolve => setTimeout(resolve));
  return {car, state, views, loads, settle};
}

test('one drawn car serves a whole opening, and takes the place of its picture once it stands', async () => {
  const {car, state, views, loads, settle} = drawing();
  car.sync();
  // The load is still pending, so this call starts no other.
  car.sync();
  loads[0]?.resolve();
  await settle();
  expect([loads.length, views.length, state.picture]).toEqual([1, 1, true]);
  views[0]?.events.onReady();
  expect(state.picture).toBe(false);
  car.sync();
  // Once from `draw` after mounting, once from the `sync` just above.
  expect(views[0]?.setTheme).toHaveBeenCalledTimes(2);
  state.active = false;
  car.sync();
  expect(views[0]?.destroy).toHaveBeenCalledOnce();
  expect([state.picture, car.state()]).toEqual([true, {pending: false, loaded: false, failed: false}]);
});

test('a car that failed is not tried again before the next opening', async () => {
  const {car, state, views, loads, settle} = drawing();
  car.sync();
  loads[0]?.resolve();
  await settle();
  views[0]?.events.onReady();
  views[0]?.events.onFailure();
  car.sync();
  expect([loads.length, state.picture, car.state().failed]).toEqual([1, true, true]);
  // Closing forgets the failure, which lets the next `sync` load again.
  car.destroy();
  car.sync();
  loads[1]?.reject();
  await settle();
  expect([loads.length, car.state()]).toEqual([2, {pending: false, loaded: false, failed: true}]);
});

test('a car whose module arrives after the dialog closed is not built', async () => {
  const {car, views, loads, settle} = drawing();
  car.sync();
  // `active` still says true here; the raised ticket alone keeps the late module from being
  // mounted.
  car.destroy();
  loads[0]?.resolve();
  await settle();
  expect(views).toEqual([]);
});
