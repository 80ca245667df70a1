/*
 * Checks which traffic snapshots yield lines and how the surface puts them on a map and takes them
 * off. The first group calls `trafficFeatures` with an explicit time, so it needs no clock. The
 * second drives `TrafficSurface` through a stub map and fake timers, because expiry depends on
 * both the clock and a timeout.
 */
import {afterEach, beforeEach, describe, expect, test, vi} from 'vitest';
import type {RendererMap, TrafficSnapshot} from '../types.ts';
import {TrafficSurface, trafficFeatures} from './traffic-surface.ts';

const NOW = Date.parse('2026-03-01T10:00:00Z');
const at = (ms: number) => new Date(NOW + ms).toISOString();
/**
 * Pairs are latitude first, as snapshots have them. Steps of a millionth of a degree keep even
 * 30,000 points within 0.03 degrees, so none fails the range check.
 */
const street = (points: number) => Array.from({length: points}, (_, i): [number, number] => [42.14 + i / 1e6, 24.75]);
const jam = (points = 2) => ({geometry: street(points), severity: 'major' as const});
const snapshot = (changes: object = {}): TrafficSnapshot => ({
  available: true,
  calculated_at: at(0),
  sections: [jam()],
  ...changes,
});
/**
 * One number per drawn stretch; giving stretches different point counts tells which of them
 * survived.
 */
const lengths = (changes: object) =>
  trafficFeatures(snapshot(changes), NOW).features.map(({geometry}) => geometry.coordinates.length);

describe('a snapshot', () => {
  // Both limits are inclusive, so each is tried at the exact millisecond and one beyond. A missing
  // time parses to NaN, which fails both comparisons.
  test.each<[string, object, number]>([
    ['30 s ahead of the clock', {calculated_at: at(30_000)}, 1],
    ['further ahead', {calculated_at: at(30_001)}, 0],
    ['two minutes old', {calculated_at: at(-120_000)}, 1],
    ['older', {calculated_at: at(-120_001)}, 0],
    ['without a time', {calculated_at: undefined}, 0],
    ['marked as outdated', {stale: true}, 0],
    ['without data', {available: false}, 0],
    ['with something else for sections', {sections: {}}, 0],
  ])('%s', (_, changes, drawn) => {
    expect(lengths(changes)).toHaveLength(drawn);
  });

  test('keeps every sound stretch beside broken ones', () => {
    // `toString` would be found on a plain object used as a colour table; the lookup must not
    // accept such inherited names.
    const broken = [
      null,
      {severity: 'major'},
      {severity: 'major', geometry: [[42.14, 24.75]]},
      {severity: 'major', geometry: [[42.14, 24.75, 3], ...street(2)]},
      {severity: 'major', geometry: [[85.5, 24.75], ...street(2)]},
      {severity: 'major', geometry: [['42', 24.75], ...street(2)]},
      {severity: 'toString', geometry: street(2)},
    ];
    expect(lengths({sections: [...broken, jam(4)]})).toEqual([4]);
  });

  test('is bounded, and a stretch that no longer fits leaves room for a shorter one', () => {
    // 19,990 + 12 is 20,002 and exceeds the 20,000 points, while 19,990 + 5 is 19,995 and fits.
    expect(lengths({sections: [jam(19_990), jam(30_000), jam(12), jam(5)]})).toEqual([19_990, 5]);
    // These hold only 2,010 points, so it is the limit on sections that cuts them.
    expect(lengths({sections: Array.from({length: 1005}, () => jam())})).toHaveLength(1000);
  });
});

describe('on the map', () => {
  // Advancing the timers moves the faked date along with them.
  beforeEach(() => void vi.useFakeTimers({now: NOW}));
  afterEach(() => void vi.useRealTimers());

  function createMap() {
    const setData = vi.fn();
    // Remembers added sources, so a second draw finds one and goes through `setData`.
    const sources = new Map<string, {setData: typeof setData}>();
    const map = {
      addSource: vi.fn((id: string) => void sources.set(id, {setData})),
      getSource: (id: string) => sources.get(id),
      removeSource: (id: string) => sources.delete(id),
      addLayer: vi.fn(),
      getLayer: () => undefined,
      getLayersOrder: () => ['roads', 'passenger-route-motion', 'fleet-cars', 'vehicle-3d'],
    };
    const {addSource, addLayer} = map;
    return {map: map as unknown as RendererMap, addSource, addLayer, setData, sources};
  }

  test('lines go when they expire, without another snapshot', () => {
    const {map, addSource, addLayer, setData, sources} = createMap();
    const surface = new TrafficSurface({map});
    surface.set(null);
    expect(addSource).not.toHaveBeenCalled();
    surface.set(snapshot({calculated_at: at(-60_000)}));
    surface.set(snapshot({calculated_at: at(-50_000)})); // the same jam, counted anew
    // The second snapshot has 120,000 - 50,000 ms left, plus the one that takes it past the
    // inclusive limit: it goes at 70,001. The first alone would have gone at 60,001.
    vi.advanceTimersByTime(70_000);
    expect(addSource).toHaveBeenCalledOnce();
    expect(addLayer).toHaveBeenCalledWith(expect.anything(), 'fleet-cars'); // below every car
    expect(setData).not.toHaveBeenCalled();
    vi.advanceTimersByTime(1);
    expect(setData.mock.lastCall?.[0].features).toEqual([]);
    surface.destroy();
    surface.set(snapshot());
    expect(sources.size).toBe(0);
  });

  test('the map keeps the jams that the route has no place for, and the route forgets its own when they expire', () => {
    const {map, addSource, setData} = createMap();
    // Acts as a route that takes the first jam and hands back the rest.
    const drawOnRoute = vi.fn(lines => lines.slice(1));
    const surface = new TrafficSurface({map, drawOnRoute});
    surface.set(snapshot({sections: [jam(2), jam(3)]}));
    expect(drawOnRoute.mock.lastCall?.[0]).toHaveLength(2);
    const [, {data}] = addSource.mock.lastCall as unknown as [string, {data: ReturnType<typeof trafficFeatures>}];
    expect(data.features.map(({geometry}) => geometry.coordinates.length)).toEqual([3]);
    vi.advanceTimersByTime(120_001);
    expect(drawOnRoute).toHaveBeenLastCalledWith([]);
    expect(setData.mock.lastCall?.[0].features).toEqual([]);
  });

  test('the credit of the provider stands where the roads are free', () => {
    const {map, addSource} = createMap();
    // No line is drawn here; the provider's name alone must be enough to add the source.
    new TrafficSurface({map}).set({available: false, provider: 'tomtom_orbis'});
    expect(addSource).toHaveBeenCalledWith(
      'route-live-traffic',
      expect.objectContaining({attribution: expect.stringContaining('© TomTom')}),
    );
  });
});
