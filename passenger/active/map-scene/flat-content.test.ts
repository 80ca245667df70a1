// @vitest-environment happy-dom
import * as widget from 'leaflet';
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {carIcon, pinIcon} from '../../../shared/lib/flat-map-markers.ts';
import {page} from '../../../shared/page-scope.ts';
import type {LatLngPair, MapSceneOptions} from '../types.ts';
import {sceneOnFakeMap} from './scene.fixture.ts';

// Needed although these tests draw with Leaflet: the fixture first builds a scene on the fake
// renderer.
vi.mock('maplibre-gl', () => import('./renderer.fixture.ts'));

beforeEach(() => {
  vi.useFakeTimers();
  // Leaflet and the icon makers are put on the shared page object, where the drawing code expects
  // to find them.
  Object.assign(page, {L: widget, carIcon, pinIcon});
});
afterEach(() => void vi.useRealTimers());

const HERE = {lat: 42.14, lng: 24.75};
const STREET: LatLngPair[] = [
  [42.14, 24.75],
  [42.145, 24.75],
];

/**
 * Turns a scene with a renderer map into one without: nothing loaded, no renderer map, and a real
 * Leaflet map in its place. Zoom animation is off so that a new zoom takes effect at once.
 */
async function flatScene(options: MapSceneOptions = {}) {
  const {scene} = await sceneOnFakeMap(options);
  scene.loaded = false;
  scene.map = null;
  const map = widget.map(document.createElement('div'), {center: [42.14, 24.75], zoom: 15, zoomAnimation: false});
  scene.flatMap = map;
  // Collects the options of the layers of one class. Subclasses match as well, and in Leaflet a
  // polygon is also a polyline.
  const drawn = (kind: new (...rest: never[]) => widget.Path) => {
    const styles: widget.PathOptions[] = [];
    map.eachLayer(layer => void (layer instanceof kind && styles.push(layer.options)));
    return styles;
  };
  return {scene, map, drawn};
}

test('the road ahead has an edge, the driven part comes with the car, and both take the colours of mode and theme', async () => {
  const {scene, drawn} = await flatScene();
  const lines = () => drawn(widget.Polyline).map(({color, weight}) => `${weight} ${color}`);
  scene.setRoute(STREET);
  // Two lines on the same street: the wider one, 7 px, shows as an edge on both sides of the 4 px
  // road.
  expect(lines()).toEqual(['7 #102017', '4 #e4dfda']);

  scene.setMode('approach');
  scene.setTheme('light');
  scene.setPose({lat: 42.142, lng: 24.75, ts: 1000});
  await vi.advanceTimersByTimeAsync(50);
  // The pose adds a third line, 3 px wide, for the part already driven. The list is sorted because
  // the order of the layers is not what is tested.
  expect(lines().sort()).toEqual(['3 #4c6070', '4 #4c6070', '7 #f1f7ef']);
  scene.setAssistanceRouteActive(true);
  // All three lines stay on the map and are hidden by their opacity.
  expect(drawn(widget.Polyline).map(({opacity}) => opacity)).toEqual([0, 0, 0]);
});

test('demand grows denser with its number, and zones keep to their outline', async () => {
  const {scene, drawn} = await flatScene({bookingMap: true});
  scene.setDemand([3, 6, 0].map(count => ({...HERE, count})));
  // The zero is dropped; 3 and 6 weigh 0.5 and 1, which gives the two opacities.
  expect(drawn(widget.Circle).map(({fillOpacity}) => fillOpacity)).toEqual([expect.closeTo(0.45), 0.75]);

  const zone = (properties: GeoJSON.GeoJsonProperties): GeoJSON.Feature => ({
    type: 'Feature',
    properties,
    geometry: {
      type: 'Polygon',
      coordinates: [
        [
          [24.75, 42.14],
          [24.75, 42.15],
          [24.76, 42.14],
          [24.75, 42.14],
        ],
      ],
    },
  });
  // The first zone has null for its properties and must still get a default colour and an outline
  // without a fill.
  const features = [zone(null), zone({editor_selected: true, color: '#123456'})];
  scene.setZones({type: 'FeatureCollection', features});
  expect(drawn(widget.Polygon)).toMatchObject([
    {color: '#888888', weight: 1, fillOpacity: 0},
    {color: '#123456', weight: 3, fillOpacity: 0.18},
  ]);
});

test.each([
  ['passenger-ride', 'pin-stop'],
  ['dispatch', 'pin-b'],
])('on a %s map a stop is a %s', async (appearance, name) => {
  const {scene, map} = await flatScene({appearance});
  // The second point has no kind, so it counts as a stop, whose pin depends on the map's
  // appearance.
  scene.setPoints([{...HERE, kind: 'pickup'}, HERE]);
  const pins = [...map.getContainer().querySelectorAll('[class^="pin-"]')].map(pin => pin.className);
  expect(pins).toEqual(['pin-a', name]);
});

test('the camera stays on the car at street level, whoever zooms leaves it', async () => {
  const {scene, map} = await flatScene({mode: 'navigation'});
  scene.setPose({...HERE, ts: 1000});
  await vi.advanceTimersByTimeAsync(50);
  scene.recenter();
  expect(map.getZoom()).toBe(17);
  scene.setPose({lat: 42.141, lng: 24.75, ts: 2000});
  // The fixes are 1000 ms apart, so 1100 ms leaves the car time to arrive at the second one.
  await vi.advanceTimersByTimeAsync(1100);
  expect(map.getCenter().lat).toBeCloseTo(42.141, 6);
  expect(scene.camera.follow).toBe(true);
  // Zooming the map directly, as a user would, must end following; the recentering above changed
  // the zoom too, yet following went on.
  map.setZoom(16);
  expect(scene.camera.follow).toBe(false);
});
