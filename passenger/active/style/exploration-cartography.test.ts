/*
 * Checks which names, buildings, colours and light a map ends up with for a given view. A plain
 * document stands in for the renderer: `styledMap` builds the style, answers the same getters and
 * setters, and logs each write, so a test can compare final values as well as the amount of work
 * done. The code under test remembers what it did per map object and recognises a layer by its
 * object, so `city` is rebuilt before each test, and a layer is replaced in the map only where a
 * new style is meant.
 */
import type {Map as RendererMap} from 'maplibre-gl';
import {beforeEach, describe, expect, test} from 'vitest';
import {passengerRouteColor} from '../route/route-materials.ts';
import {applyPassengerExplorationCartography, type CartographyView} from './exploration-cartography.ts';
import {applyFlatMapLegibility, applyOperationalMapAppearance} from './flat-map-legibility.ts';
import {PASSENGER_NATIVE_PORCELAIN, spatialRoadDetailOpacity} from './native-graphite.ts';
import {navigationStyle} from './style.ts';
import type {StyleDraft} from './style-document.ts';

const REGION = '/map-tiles/plovdiv/0123456789abcdef/tilejson.json';
const CONFIG = {vector_url: '/city.json', direct_osm_tiles_url: REGION, environment_url: '/environment.geojson'};

/** The renderer's style access over a plain document, counting what is written. */
function styledMap(appearance: string | undefined = 'passenger-ride') {
  const style = navigationStyle(CONFIG, {appearance}) as unknown as StyleDraft;
  // Shallow copies keep a test's edits of a layer out of the style document. Nested `paint` and
  // `layout` are still shared with it, which holds as long as `set` replaces those objects instead
  // of changing them.
  const layers = new Map(style.layers.map(layer => [layer.id, {...layer}]));
  const writes: string[] = [];
  const access = (group: 'paint' | 'layout') => ({
    get: (id: string, name: string) => layers.get(id)?.[group]?.[name],
    // Throws for an unknown id, so a write that was not preceded by a look at `getLayer` fails the
    // test instead of passing unnoticed.
    set(id: string, name: string, value: unknown) {
      const layer = layers.get(id);
      if (!layer) throw new Error(`No layer ${id}`);
      writes.push(`${id} ${name}`);
      // The group becomes a new object while the layer object stays the same one. Were the layer
      // replaced here, each write would look like a new style to the code under test, and what it
      // remembers would be dropped.
      layer[group] = {...layer[group], [name]: value as string};
    },
  });
  const paint = access('paint');
  const layout = access('layout');
  const map = {
    // Used only by views that name no zoom, such as those of the theme test.
    getZoom: () => 15,
    getLayer: (id: string) => layers.get(id),
    getPaintProperty: paint.get,
    setPaintProperty: paint.set,
    getLayoutProperty: layout.get,
    setLayoutProperty: layout.set,
    // Light goes into the same log as layer writes, so their order can be checked too.
    setLight: ({intensity}: {intensity: number}) => writes.push(`light ${intensity.toFixed(2)}`),
  };
  // A property that was put back to `undefined` disappears in JSON, so it compares equal to one
  // that was never set.
  const snapshot = () => JSON.stringify([...layers]);
  return {map: map as unknown as RendererMap, layers, writes, paint: paint.get, layout: layout.get, snapshot};
}

/** Of `#rrggbb`, as contrasts are measured. */
const luminance = (color: unknown) =>
  passengerRouteColor(String(color))
    .map(channel => (channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4))
    .reduce((sum, channel, i) => sum + channel * ([0.2126, 0.7152, 0.0722][i] ?? 0), 0);

let city: ReturnType<typeof styledMap>;
beforeEach(() => {
  city = styledMap();
});

/**
 * Applies the view, then returns the ids that show, in the order of `ids` and not in the order of
 * the layers. A layer without a `visibility` counts as shown, a layer that the style lacks does
 * not.
 */
const shown = (
  view: CartographyView,
  ids = 'street-names district-names landmark-names flat-place-names buildings-3d',
) => {
  applyPassengerExplorationCartography(city.map, view);
  return ids.split(' ').filter(id => city.layers.has(id) && city.layout(id, 'visibility') !== 'none');
};

describe('names make room for the ride', () => {
  // The cases sit close to the limits. Zoom 13.4 is below 13.5, so districts show even behind the
  // taxi; zoom 15 is below 15.2, so landmarks are missing there; 17.2 itself already hides the
  // districts. Booking lowers the landmark limit to 13.
  test.each<[string, CartographyView, string[]]>([
    ['far out behind the taxi', {zoom: 13.4}, ['district-names', 'buildings-3d']],
    ['behind the taxi', {zoom: 16}, ['buildings-3d']],
    ['looking around', {zoom: 16, follow: false}, ['street-names', 'district-names', 'landmark-names', 'buildings-3d']],
    ['looking around from above', {zoom: 15, follow: false}, ['street-names', 'district-names', 'buildings-3d']],
    ['close by', {zoom: 17.2, follow: false}, ['street-names', 'landmark-names', 'buildings-3d']],
    ['booking', {zoom: 13, booking: true}, ['district-names', 'landmark-names', 'buildings-3d']],
    [
      'on the flat map',
      {zoom: 16, displayMode: '2d', booking: true},
      ['street-names', 'district-names', 'flat-place-names'],
    ],
    ['on a weak device', {zoom: 16, spatialEnabled: false}, []],
  ])('%s', (_, view, names) => {
    expect(shown(view)).toEqual(names);
  });
});

test('close by, only houses without a volume need their footprint', () => {
  const closeBy = (view: CartographyView) => {
    shown({zoom: 18, ...view});
    // The last element of the zoom expression is the output of its last stop, thus the opacity at
    // zoom 18 and beyond.
    return (city.paint('building-flat', 'fill-opacity') as unknown as number[]).at(-1);
  };
  // With volumes the last stop is 0 at zoom 17. The two calls after it use the same map, so they
  // also show that this value is replaced when the volumes go.
  expect(closeBy({})).toBe(0);
  expect(closeBy({spatialEnabled: false})).toBe(1);
  expect(closeBy({displayMode: '2d'})).toBe(1);
});

test('an unchanged view writes nothing, a new style is looked at again', () => {
  const view: CartographyView = {zoom: 16, follow: false, themeWeight: 1, styleRevision: 1};
  shown(view);
  // Forgets the writes of the first call, which had to dress the layers.
  city.writes.length = 0;
  // Zooms 16 and 16.7 both pass four of the five band limits, so they count as the same band.
  shown({...view, zoom: 16.7});
  // A new revision gets past the early return and the layers are looked at again, but they are
  // still the same objects with the same values.
  shown({...view, styleRevision: 2});
  expect(city.writes).toEqual([]);

  const names = city.layers.get('street-names');
  // A new object under the old id is what a replaced style looks like. The remembered visibility
  // belongs to the old object, so the new one is read and shown again.
  if (names) city.layers.set('street-names', {...names, layout: {...names.layout, visibility: 'none'}});
  expect(shown({...view, styleRevision: 3})).toContain('street-names');
});

test('the theme reaches layers and light in one step', () => {
  shown({themeWeight: 1});
  // The light is set before the layers are dressed, so it comes first in the log.
  expect(city.writes[0]).toBe('light 0.48');
  expect(city.paint('ground', 'background-color')).toBe(PASSENGER_NATIVE_PORCELAIN.ground);
  const written = city.writes.length;
  // Without a `styleRevision` there is no early return, so this call runs through and still finds
  // nothing to change.
  shown({themeWeight: 1});
  expect(city.writes).toHaveLength(written);
});

describe('the flat map', () => {
  test('gives everything back to the 3D city', () => {
    // The snapshot has to contain the passenger's 3D look, not the bare style, because that look
    // is what the flat map must give back.
    applyFlatMapLegibility(city.map, {passenger: true});
    const before = city.snapshot();
    applyFlatMapLegibility(city.map, {passenger: true, flat: true});
    expect(city.layout('flat-avenue-names', 'visibility')).toBe('visible');
    expect(city.layout('street-names', 'symbol-spacing')).toBe(550);
    expect(city.paint('ground', 'background-color')).toBe('#191b1d');
    applyFlatMapLegibility(city.map, {passenger: true});
    expect(city.layout('flat-avenue-names', 'visibility')).toBe('none');
    // The flat profile writes an opacity of its own here, so this value proves that the 3D one was
    // put back.
    expect(city.paint('roads', 'line-opacity')).toEqual(spatialRoadDetailOpacity());
    expect(city.snapshot()).toBe(before);
  });

  test.each([0, 1])('keeps a name apart from the route that it stands on (theme %d)', themeWeight => {
    applyFlatMapLegibility(city.map, {passenger: true, flat: true, themeWeight});
    const paint = (name: string) => city.paint('street-names', `text-${name}`);
    // Sorting lets one formula serve both themes: light letters on a dark halo at 0, dark letters
    // on a light one at 1.
    const [dark = 0, bright = 0] = [paint('color'), paint('halo-color')].map(luminance).sort((a, b) => a - b);
    expect((bright + 0.05) / (dark + 0.05)).toBeGreaterThan(4.5);
    // The halo is solid only inside its blurred rim: 2 − 0.25 = 1.75 pixels.
    expect(Number(paint('halo-width')) - Number(paint('halo-blur'))).toBeGreaterThan(1.5); // pixels; fills the letters
  });

  test('dresses the overview of a starting region like the layer that it stands in for', () => {
    for (const id of ['building-flat', 'buildings-3d']) {
      const layer = city.layers.get(id);
      if (layer) city.layers.set(`${id}-startup`, {...layer, id: `${id}-startup`});
    }
    const roads = city.layers.get('roads');
    // With the driver's option, this source makes the roads count as regional, and only then does
    // their opacity become 1.
    if (roads) roads.source = 'regional-streets';
    applyFlatMapLegibility(city.map, {passenger: true, flat: true, operationalDriver: true, themeWeight: 1});
    expect(city.paint('building-flat-startup', 'fill-color')).toBe(city.paint('building-flat', 'fill-color'));
    expect(city.paint('roads', 'line-opacity')).toBe(1);
    // For the driver the `flat-` layers are left out of the look, so they keep the `none` with
    // which the style starts.
    expect(city.layout('flat-avenue-names', 'visibility')).toBe('none');
  });

  test('leaves an operational 3D map alone until it was flat once', () => {
    city = styledMap('operational');
    const before = city.snapshot();
    // Neither flat nor passenger, and nothing remembered for this map: the call returns before it
    // writes.
    applyFlatMapLegibility(city.map, {themeWeight: 1});
    expect(city.snapshot()).toBe(before);

    applyOperationalMapAppearance(city.map, {flat: true});
    expect(city.layout('flat-river-names', 'visibility')).toBe('visible');
    // Now there is a memory from the flat call, so its values are put back first, and the
    // operational 3D colours are written over them.
    applyOperationalMapAppearance(city.map, {themeWeight: 1});
    expect(city.layout('flat-river-names', 'visibility')).toBe('none');
    expect(city.paint('ground', 'background-color')).toBe('#edf0f2');
    expect(city.paint('buildings-3d', 'fill-extrusion-color')).toBe('#aeb8b5');
  });
});
