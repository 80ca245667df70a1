// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {FakeMap} from '../map-scene/renderer.fixture.ts';
import type {RendererMap} from '../types.ts';
import type {ApproachState} from './approach-activity.ts';
import {ApproachMapMarker} from './approach-marker.ts';

// Vitest hoists this above the imports, so the marker module gets the fixture's `Marker`, from the
// same module that supplies `FakeMap`.
vi.mock('maplibre-gl', () => import('../map-scene/renderer.fixture.ts'));

const PLACE = {lat: 42.14, lng: 24.75};
const rendererMap = () => new FakeMap() as unknown as RendererMap;
const map = rendererMap();
const focus = vi.fn();
const said: string[] = [];
let marker: ApproachMapMarker;

/**
 * `Date.now()` is read inside a test, after the timers are faked, so a state lasts exactly 1000 ms
 * of the fake clock unless `change` says otherwise.
 */
const jam = (change: object = {}): ApproachState => ({
  kind: 'traffic',
  focus: PLACE,
  here: false,
  minutes: 3,
  expires: Date.now() + 1000,
  ...change,
});
const button = () => document.querySelector('button');

beforeEach(() => {
  vi.useFakeTimers();
  marker = new ApproachMapMarker(focus, text => said.push(text));
  said.length = 0;
  focus.mockClear();
});

afterEach(() => {
  // Takes the label out of the shared document, or the next test's `button()` could find this one.
  marker.clear();
  vi.useRealTimers();
  Object.assign(globalThis, {OstrelPassengerLocale: undefined});
});

test('one label says each thing once, and takes its words back when it goes', () => {
  marker.paint(map, false, jam());
  const label = button();
  // Only the place differs here. The marker moves but the words stay the same, which is why four
  // paints leave three entries in `said`.
  marker.paint(map, false, jam({focus: {lat: 42.15, lng: 24.75}}));
  marker.paint(map, false, jam({here: true, minutes: null}));
  expect(button()).toBe(label);
  expect(label?.textContent).toBe('Колата е в трафик');
  marker.paint(map, false, {kind: 'moving', expires: Date.now() + 1000});
  expect(button()).toBeNull();
  expect(said).toEqual([
    'Натоварен участък по маршрута. Прогнозно забавяне по маршрута +3 мин',
    'Колата е в натоварен участък',
    '',
  ]);
});

test('a tap looks closer while the label still holds, and the map hears nothing of it', () => {
  marker.paint(map, false, jam());
  const ground = vi.fn();
  document.body.addEventListener('click', ground);
  button()?.click();
  expect(focus).toHaveBeenCalledExactlyOnceWith(PLACE);
  // The clock now equals `expires`. The handler asks for a time strictly before it, so the second
  // tap is ignored.
  vi.advanceTimersByTime(1000);
  button()?.click();
  expect(focus).toHaveBeenCalledOnce();
  expect(ground).not.toHaveBeenCalled();
});

test('another map gets a label of its own, in the language of the moment', () => {
  marker.paint(map, false, jam({minutes: null}));
  // The language changes between two paints, and the new label must take its words from the new
  // locale, not from what the first one showed.
  Object.assign(globalThis, {OstrelPassengerLocale: {t: (text: string) => `EN ${text}`}});
  marker.paint(rendererMap(), false, jam({minutes: null}));
  expect(document.querySelectorAll('button')).toHaveLength(1);
  expect(button()?.getAttribute('aria-label')).toBe('EN Натоварен участък по маршрута');
});
