/*
 * Checks how a device is sorted into a motion tier and what lowers that tier later. The tables
 * test the pure sorting functions; the other tests drive a tier built by `device`, whose hints,
 * clock and reduced-motion setting are plain fields that a test changes between calls. Changed
 * hints or settings show only after `evaluate`, whereas a downgrade evaluates by itself.
 */
import {expect, test} from 'vitest';
import {createMotionWindows, createTier, type DeviceHints, ostrelMapClass, ostrelUiTier} from './tier.ts';

const STRONG: DeviceHints = {
  driver: false,
  saveData: false,
  ios: false,
  viewTransitionClass: true,
  memory: 8,
  cores: 8,
};
const OFF = {iosBalanced: false, androidMidBalanced: false};
const ON = {iosBalanced: true, androidMidBalanced: true};

// Each row overrides `STRONG`, and an explicit `undefined` does replace the figure there. The
// switches matter only to devices that are neither drivers' nor strong: 4 GB with 8 cores moves
// from low to balanced, but 4 cores are refused before the switch is read.
test.each<[string, Partial<DeviceHints>, typeof OFF, string]>([
  ['8 GB and 8 cores', {}, OFF, 'high'],
  ['the same, saving data', {saveData: true}, OFF, 'low'],
  ['4 GB', {memory: 4}, OFF, 'low'],
  ['4 GB with the switch on', {memory: 4}, ON, 'balanced'],
  ['no memory figure', {memory: undefined}, OFF, 'low'],
  ['4 cores with the switch on', {cores: 4}, ON, 'low'],
  ['iOS', {ios: true, memory: undefined}, OFF, 'low'],
  ['iOS with the switch on', {ios: true, memory: undefined}, ON, 'balanced'],
  ['driver, 6 GB', {driver: true, memory: 6}, OFF, 'balanced'],
  ['driver, 4 GB', {driver: true, memory: 4}, OFF, 'low'],
  ['driver, nothing known', {driver: true, memory: undefined, cores: undefined}, OFF, 'low'],
])('%s: %o', (_name, hints, switches, tier) => {
  expect(ostrelUiTier({...STRONG, ...hints}, switches)).toBe(tier);
});

// A memory of 0 counts as unknown, so in that row the 2 cores alone decide.
test.each([
  [{memory: 4, cores: 8}, 'medium'],
  [{memory: 8, cores: 8}, 'high'],
  [{cores: 8}, 'medium'],
  [{memory: 0, cores: 2}, 'low'],
  [{memory: 8, cores: 8, saveData: true}, 'low'],
])('hardware %o is of the class %s', (hints, expected) => {
  expect(ostrelMapClass(hints)).toBe(expected);
});

function device(hints: Partial<DeviceHints> = {}, switches = OFF) {
  // The clock starts at 12 s because samples up to and including 10 s are ignored as warm-up.
  const state = {hints: {...STRONG, ...hints}, reduced: false, now: 12_000};
  const windows = createMotionWindows();
  const tier = createTier({
    hints: () => state.hints,
    reduced: () => state.reduced,
    now: () => state.now,
    windows,
    origin: 'https://taxi.example',
    paint: () => {},
    switches,
  });
  const samples = (...changes: object[]) => {
    for (const change of changes) {
      tier.frameSample({fps: 30, p95Ms: 40, slowRatio: 0.5, lowestQuality: true, source: 'map', ...change});
    }
    return tier.current().tier;
  };
  return {state, windows, tier, samples};
}

test('two overloaded map samples in a row cost one step, down to low', () => {
  const {samples} = device();
  expect(samples({})).toBe('high');
  expect(samples({})).toBe('balanced');
  // The downgrade set the count back to 0, so the next step takes two further samples.
  expect(samples({}, {})).toBe('low');
  expect(samples({}, {})).toBe('low');
});

test('a driver’s page keeps its tier, whatever the map does', () => {
  const {samples} = device({driver: true, memory: 8, cores: 8});
  // Overload still lowers the ceiling here, but `measure` does not apply it to a driver's page.
  expect(samples({}, {}, {}, {})).toBe('high');
  expect(device({driver: true, memory: 5, cores: 8}).tier.current().tier).toBe('balanced');
});

test('a good sample breaks the run; one taken while tiles load does not', () => {
  // Both figures must improve: at 60 fps, the default p95 of 40 ms with half the frames slow would
  // still count as overloaded.
  expect(device().samples({}, {fps: 60, p95Ms: 17}, {})).toBe('high');
  expect(device().samples({}, {tilesLoading: true, fps: 60}, {})).toBe('balanced');
  expect(device().samples({lowestQuality: false}, {lowestQuality: false})).toBe('high');
  expect(device().samples({source: 'guide'}, {source: 'guide'})).toBe('high');
  const starting = device();
  starting.state.now = 10_000;
  expect(starting.samples({}, {})).toBe('high');
});

test('saving data lowers the tier for as long as it lasts, a downgrade for good', () => {
  const {state, tier, samples} = device();
  state.hints = {...STRONG, saveData: true};
  expect(tier.evaluate().tier).toBe('low');
  state.hints = STRONG;
  // Saving data acts through the hints alone and leaves the ceiling at 2; the two samples below
  // lower it to 1, which later evaluations keep.
  expect(tier.evaluate().tier).toBe('high');
  samples({}, {});
  expect(tier.evaluate().tier).toBe('balanced');
});

test('only the first graphics processor that is reported can lower the tier, and only from balanced', () => {
  // 6 GB and 6 cores fall short of strong, so the switch makes them balanced; the map class is
  // high and does not lower that.
  const middling = () => device({memory: 6, cores: 6}, ON).tier;
  const old = middling();
  old.gpu('Adreno (TM) 506');
  expect(old.current().tier).toBe('low');

  const late = middling();
  late.gpu('Adreno (TM) 650');
  // This name matches the list of old processors, but the first report has already used up the
  // only check.
  late.gpu('Mali-G72');
  expect(late.current().tier).toBe('balanced');

  const {tier: strong} = device();
  strong.gpu('PowerVR Rogue GE8320');
  expect(strong.current().tier).toBe('high');
});

test('reduced motion stops the clock of every motion and leaves the tier', () => {
  const {state, tier} = device();
  state.reduced = true;
  expect(tier.evaluate()).toMatchObject({tier: 'high', reduced: true, durationFactor: 0, screenMotion: false});
});

test('a long frame counts when our own scripts held up our own motion', () => {
  // The frame spans 11,000 to 11,200 ms, so it overlaps the motion from 11,100 to 11,500 marked
  // below. Its 150 ms of blocking passes the threshold of 100.
  const long = (sourceURL: string, startTime = 11_000) => ({
    startTime,
    duration: 200,
    blockingDuration: 150,
    scripts: [{sourceURL, duration: 120}],
  });
  const own = 'https://taxi.example/journey-motion.js';
  const {tier, windows} = device();
  tier.longFrame(long(own)); // nothing moved
  windows.mark('hop', 'end', 11_000); // an end without a start opens nothing
  tier.longFrame(long(own));
  windows.mark('hop', 'start', 11_100);
  windows.mark('hop', 'end', 11_500);
  // The page's own origin is not enough: scripts under `/shared/maps/` count as others' work.
  tier.longFrame(long('https://taxi.example/shared/maps/mobility-renderer.js'));
  tier.longFrame(long('https://elsewhere.example/x.js'));
  tier.longFrame(long(own, 11_501));
  expect(tier.current().tier).toBe('high');
  // Unlike map samples, a single long frame that qualifies costs a step.
  tier.longFrame(long(own));
  expect(tier.current().tier).toBe('balanced');
});
