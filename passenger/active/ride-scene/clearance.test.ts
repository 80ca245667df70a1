// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {RideStatus} from '../../../shared/records.ts';
import {mobilityZoomPitchLimit} from '../camera/camera.ts';
import {type Box, drawnAt, fittedFrame, openedFrame} from '../camera/clear-view.ts';
import {groundPoint} from '../camera/ground-fit.ts';
import type {CameraFrame, DisplayMode, Insets, LatLng, LatLngPair} from '../types.ts';
import {DRIVE_END, recordedDrive} from './recorded-drive.fixture.ts';
import {ASSIGNED_AT, DROPOFF, fixAt, PICKUP, rideRecord, rideScene} from './ride.fixture.ts';

vi.mock('maplibre-gl', () => import('../map-scene/renderer.fixture.ts'));

beforeEach(() => {
  vi.useFakeTimers({now: Date.parse(ASSIGNED_AT) + 5000});
  vi.spyOn(globalThis, 'matchMedia').mockReturnValue({matches: true} as MediaQueryList); // each picture at once
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** Where the panel begins in each phase, and where its right edge is beside the map of a phone that lies. */
const WINDOWS: [width: number, height: number, panel: Partial<Record<RideStatus, number>>, beside?: number][] = [
  [320, 568, {assigned: 207, waiting: 204, in_progress: 390}],
  [360, 640, {assigned: 283, waiting: 276, in_progress: 459}],
  [375, 553, {assigned: 204, waiting: 204, in_progress: 372}],
  [375, 667, {assigned: 309, waiting: 204, in_progress: 486}],
  [390, 844, {assigned: 435, waiting: 232, in_progress: 662}],
  [430, 932, {assigned: 523, waiting: 320, in_progress: 750}],
  [667, 375, {}, 323],
  [844, 390, {}, 404],
  [768, 1024, {assigned: 591, waiting: 388, in_progress: 818}],
];
const TURN = 129; // px; the foot of the words about the next turn

function layout([width, height, panels, beside = 0]: (typeof WINDOWS)[number], status: RideStatus, label: number) {
  const left = beside + 16;
  const foot = panels[status] ?? height;
  const tools = (panels[status] ? foot - 12 : height - 16) - 48;
  const turn = status === 'in_progress';
  const route: Box = {left, top: 12, right: left + label, bottom: 60};
  const account: Box = {left: width - 64, top: 12, right: width - 16, bottom: 60};
  const insets: Insets = {
    top: turn ? TURN + 10 : beside ? 70 : 72,
    bottom: beside ? 16 : height - foot + 14,
    left,
    right: 16,
  };
  const covers: Box[] = [
    route,
    account,
    {left, top: tools, right: left + 96, bottom: tools + 48},
    {left: width - 64, top: tools, right: width - 16, bottom: tools + 48},
    {left: 0, top: foot, right: width, bottom: height},
    {left: 0, top: 0, right: beside, bottom: height},
    ...(turn ? [{left, top: 68, right: width - 16, bottom: TURN}] : []),
  ];
  return {insets, covers, gap: turn ? null : {top: 0, left: route.right, right: account.left}};
}

const around = ({x, y}: {x: number; y: number}, up: number, side: number, down: number): Box => ({
  left: x - side,
  top: y - up,
  right: x + side,
  bottom: y + down,
});

/** What of a place is cut by the window's edge or lies under something. */
function hidden(
  {left, top, right, bottom}: Box,
  [width, height]: readonly [number, number, ...unknown[]],
  over: Box[],
) {
  if (!(left >= 0 && top >= 0 && right <= width && bottom <= height)) return 'cut';
  const cover = over.find(box => left < box.right && right > box.left && top < box.bottom && bottom > box.top);
  return cover ? `under ${JSON.stringify(cover)}` : null;
}

test.each(
  WINDOWS.flatMap(window =>
    (['3d', '2d'] as const).map((mode): [string, DisplayMode, typeof window] => [
      `${window[0]}×${window[1]}`,
      mode,
      window,
    ]),
  ),
)(
  'on %s in %s, car and pin are whole and beside every button, near and with the whole route, all the way',
  async (_, displayMode, window) => {
    const [width, height] = window;
    const lost: string[] = [];
    for (const status of ['assigned', 'waiting', 'in_progress'] as const) {
      let shown = layout(window, status, 139);
      const {scene, map} = await rideScene({options: {displayMode, headerGap: () => shown.gap}});
      scene.car.size = {width, height};
      scene.camera.setViewportInsets(shown.insets);
      scene.setRide(rideRecord({status}));
      const end: LatLng = status === 'in_progress' ? DROPOFF : PICKUP;
      for (const [metres, from, heading] of [
        [2500, 210, 20],
        [900, 100, 10],
        [560, 160, 340],
        [430, 300, 120],
        [260, 45, 225],
        [140, 45, 45],
        [60, 270, 180],
        [18, 190, 10],
        [3, 0, 90],
      ] as const) {
        if (status === 'waiting' && metres > 100) continue;
        const angle = (from * Math.PI) / 180;
        const [lng, lat] = groundPoint(end, {east: Math.sin(angle) * metres, north: Math.cos(angle) * metres});
        const [aside, far] = groundPoint(end, {east: Math.cos(angle) * metres, north: Math.sin(angle) * metres});
        scene.position(fixAt({lat, lng}, 0, {heading, speed: 8}));
        scene.setRoute([[lat, lng], ...(metres > 100 ? [[far, aside] as LatLngPair] : []), [end.lat, end.lng]]);
        await vi.advanceTimersByTimeAsync(1100);
        const check = (view: string, frame: CameraFrame, withFlag: boolean) => {
          const [car, flag] = [scene.car.pose ?? end, end].map(place => drawnAt(frame, place, {width, height}));
          const places = {
            car: car && around(car, 10, 10, 10),
            ...(withFlag && {flag: flag && around(flag, 50, 13, 0)}),
          };
          for (const [name, box] of Object.entries(places)) {
            const how = box ? hidden(box, window, shown.covers) : 'nowhere';
            if (how) lost.push(`${status}, ${metres} m, ${view}: ${name} ${how}`);
          }
        };
        // On the ride the place it leads to comes into view with the last metres.
        check('near', map.camera, status !== 'in_progress' || metres < 30);

        shown = layout(window, status, 152);
        scene.overview();
        const [[west, south, east, north], options] = map.fitBounds.mock.lastCall as unknown as [
          [number, number, number, number],
          {padding: Insets; pitch: number; maxZoom: number},
        ];
        const standing = map.getPadding();
        const padding = {
          top: options.padding.top + standing.top,
          bottom: options.padding.bottom + standing.bottom,
          left: options.padding.left + standing.left,
          right: options.padding.right + standing.right,
        };
        const frame = fittedFrame(
          [
            [south, west],
            [north, east],
          ],
          {...options, padding},
          {width, height},
          standing,
        );
        if (frame) check('route', openedFrame(frame, 0, mobilityZoomPitchLimit), true);
        else lost.push(`${status}, ${metres} m: no route`);
        shown = layout(window, status, 139);
        scene.recenter();
      }
      scene.destroy();
    }
    expect(lost).toEqual([]);
  },
);

test('a picture that makes way for a button moves without a jerk', async () => {
  vi.mocked(matchMedia).mockReturnValue({matches: false} as MediaQueryList);
  const window = [375, 553, {assigned: 204}] satisfies (typeof WINDOWS)[number];
  const {insets, gap} = layout(window, 'assigned', 139);
  const size = {width: window[0], height: window[1]};
  const drive = recordedDrive('assigned', {seed: 13, joined: 0.4});
  const {scene, map} = await rideScene({options: {headerGap: () => gap}, snapshot: () => drive.snapshot()});
  scene.car.size = size;
  scene.camera.setViewportInsets(insets);
  scene.setRide(rideRecord({pickup: DRIVE_END}));
  let furthest = 0;
  let moved = 0;
  let last: {x: number; y: number} | null = null;
  const jump = map.jumpTo.getMockImplementation();
  map.jumpTo.mockImplementation(frame => {
    jump?.(frame);
    if (performance.now() < 2000 || !scene.car.pose) return; // the first road has just come
    const at = drawnAt(map.camera, scene.car.pose, size);
    if (last) furthest = Math.max(furthest, Math.hypot(at.x - last.x, at.y - last.y));
    last = at;
    const {left, right} = map.camera.padding;
    moved = Math.max(moved, Math.abs(left - right));
  });
  while (!drive.arrived) {
    await vi.advanceTimersByTimeAsync(drive.TICK);
    const fix = drive.drive();
    if (fix) scene.position(fix);
  }
  expect(moved).toBeGreaterThan(5);
  expect(furthest).toBeLessThan(7);
});

test.each<[RideStatus, metres: number, DisplayMode]>([
  ['waiting', 85, '3d'],
  ['assigned', 500, '3d'],
  ['assigned', 500, '2d'],
])(
  'the picture of a taxi that stands (%s, %i m off) comes to rest in a small window in %s',
  async (status, metres, displayMode) => {
    vi.mocked(matchMedia).mockReturnValue({matches: false} as MediaQueryList);
    const {insets, gap} = layout([320, 568, {[status]: 228}], status, 139);
    const {scene, map} = await rideScene({options: {displayMode, headerGap: () => gap}});
    scene.car.size = {width: 320, height: 568};
    scene.camera.setViewportInsets(insets);
    scene.setRide(rideRecord({status}));
    const framesIn = async (ms: number) => {
      map.jumpTo.mockClear();
      await vi.advanceTimersByTimeAsync(ms);
      return map.jumpTo.mock.calls.length;
    };
    for (const from of [10, 190]) {
      const angle = (from * Math.PI) / 180;
      const [lng, lat] = groundPoint(PICKUP, {east: Math.sin(angle) * metres, north: Math.cos(angle) * metres});
      scene.position(fixAt({lat, lng}, 0, {heading: from + 180, speed: 0}));
      expect(await framesIn(25_000)).toBeGreaterThan(0);
      expect(await framesIn(1000)).toBe(0);
      await framesIn(50_000); // there is a note now that the place is an old one
      expect(await framesIn(1000)).toBe(0);
    }
  },
);
