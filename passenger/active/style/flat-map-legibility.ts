import type {Map as RendererMap, StyleSpecification} from 'maplibre-gl';
import {sceneThemeWeight} from '../appearance/scene-theme.ts';
import {flatProfile, type LayerLook} from './flat-profile.ts';
import {passengerContextPaint, passengerNativePaint, passengerThemeColor} from './native-graphite.ts';
import {regionalRoadPaint} from './regional-road-paint.ts';
import {byZoom, type StyleProperties} from './style-expressions.ts';

interface LegibilityOptions {
  flat?: boolean;
  themeWeight?: number;
  passenger?: boolean;
  booking?: boolean;
  operationalDriver?: boolean;
  satellite?: boolean;
  /** Houses stand up as volumes. */
  volumes?: boolean;
}

type Writable = Pick<
  RendererMap,
  'getLayer' | 'getPaintProperty' | 'setPaintProperty' | 'getLayoutProperty' | 'setLayoutProperty'
>;

interface WrittenProperty {
  prior: unknown; // the style's own value, put back when we no longer want ours
  written: string | undefined;
}

interface WrittenLayer {
  layer: unknown; // the renderer's object: another one means that the style was replaced
  look?: LayerLook;
  paint: Map<string, WrittenProperty>;
  layout: Map<string, WrittenProperty>;
}

interface MapLook {
  key: string;
  looks: Map<string, LayerLook>;
  layers: Map<string, WrittenLayer>;
}

const states = new WeakMap<object, MapLook>();
const PLAIN: LayerLook = {paint: {}};
const TRUSTED = {validate: false}; // the style's tests check every expression once

/**
 * Close by, the volumes alone show where houses stand: their corners are rounded, and the sharp footprints would look out
 * from under them as bright specks.
 */
const UNDER_VOLUMES = byZoom([13, 0.18], [13.4, 0.23], [13.65, 0.6], [14, 0.72], [15, 0.84], [16, 1], [17, 0]);

/**
 * Gives the layers of a live map their look for this theme and mode without rebuilding the style. It writes only what
 * changed, and remembers what it replaced, so that the 3D city gets its own look back.
 */
export function applyFlatMapLegibility(map: Writable, options: LegibilityOptions = {}): void {
  if (!map.getLayer || !map.setPaintProperty || !map.setLayoutProperty) return;
  const {flat = false, passenger = false, booking = false, operationalDriver = false, satellite = false} = options;
  const volumes = !flat && (options.volumes ?? true);
  let state = states.get(map);
  if (!state) {
    if (!passenger && !flat) return;
    state = {key: '', looks: new Map(), layers: new Map()};
    states.set(map, state);
  }

  const theme = sceneThemeWeight(options.themeWeight ?? 0);
  const regionalRoads = passenger && operationalDriver && map.getLayer('roads')?.source === 'regional-streets';
  const key = [theme, flat, passenger, booking, operationalDriver, satellite, volumes, regionalRoads].join(':');
  if (key !== state.key) {
    const wanted = compile({flat, passenger, booking, operationalDriver, satellite, volumes, theme, regionalRoads});
    for (const id of state.looks.keys()) if (!wanted.has(id)) wanted.set(id, PLAIN);
    state.looks = wanted;
    state.key = key;
  }
  for (const [id, look] of state.looks) dress(map, state.layers, id, look);
}

/**
 * Lets a map be born with its look: the same writes, on the document from which it will be made. `inherit` tells the
 * live map what it has already, as soon as its layers are there.
 */
export function dressDocument(style: StyleSpecification, options: LegibilityOptions): {inherit(map: Writable): void} {
  const layers = new Map(style.layers.map(layer => [layer.id, layer as DocumentLayer]));
  const change = (kind: 'paint' | 'layout') => (id: string, name: string, value: unknown) => {
    const layer = layers.get(id);
    if (!layer) return;
    const {[name]: _, ...others} = layer[kind] ?? {};
    layer[kind] = value === undefined ? others : {...others, [name]: value};
  };
  const document = {
    getLayer: (id: string) => layers.get(id),
    getPaintProperty: (id: string, name: string) => layers.get(id)?.paint?.[name],
    setPaintProperty: change('paint'),
    getLayoutProperty: (id: string, name: string) => layers.get(id)?.layout?.[name],
    setLayoutProperty: change('layout'),
  } as unknown as Writable;
  applyFlatMapLegibility(document, options);

  return {
    inherit(map) {
      const state = states.get(document);
      if (!state) return;
      for (const [id, record] of state.layers) record.layer = map.getLayer(id);
      states.set(map, state);
    },
  };
}

interface DocumentLayer {
  paint?: Record<string, unknown>;
  layout?: Record<string, unknown>;
}

interface Wanted extends Required<Omit<LegibilityOptions, 'themeWeight'>> {
  theme: number;
  regionalRoads: boolean;
}

function compile(wanted: Wanted): Map<string, LayerLook> {
  const {flat, passenger, booking, operationalDriver, satellite, volumes, theme, regionalRoads} = wanted;
  const roads = regionalRoads ? regionalRoadPaint(theme, operationalDriver) : {};
  const base: Record<string, StyleProperties> = passenger
    ? {...passengerNativePaint(theme, operationalDriver), ...passengerContextPaint(theme, operationalDriver), ...roads}
    : {};
  if (passenger && volumes) {
    for (const id of ['building-flat', 'override-building-flat']) {
      base[id] = {...base[id], 'fill-opacity': UNDER_VOLUMES};
    }
  }
  const overlays = flat
    ? new Map(flatProfile(theme, {passenger: (passenger || booking) && !operationalDriver, satellite}))
    : new Map<string, LayerLook>();
  if (operationalDriver) {
    for (const [id, overlay] of overlays) {
      if (id.startsWith('flat-')) overlays.delete(id);
      else if (id in roads) overlays.set(id, {...overlay, paint: {...overlay.paint, 'line-opacity': 1}});
    }
  }

  const looks = new Map<string, LayerLook>();
  for (const id of new Set([...Object.keys(base), ...overlays.keys()])) {
    const overlay = overlays.get(id);
    const look: LayerLook = {
      paint: {...base[id], ...overlay?.paint},
      ...(overlay?.layout && {layout: overlay.layout}),
    };
    looks.set(id, look);
    // The same layer drawn from the region's overview tiles while the map starts.
    const twin = `${id}-startup`;
    if (!id.endsWith('-startup') && !(twin in base)) looks.set(twin, look);
  }
  return looks;
}

function dress(map: Writable, layers: Map<string, WrittenLayer>, id: string, look: LayerLook): void {
  const layer = map.getLayer(id);
  if (!layer) {
    layers.delete(id);
    return;
  }
  let record = layers.get(id);
  if (record?.layer !== layer) {
    record = {layer, paint: new Map(), layout: new Map()};
    layers.set(id, record);
  }
  if (record.look === look) return;

  write(
    record.paint,
    look.paint,
    name => map.getPaintProperty(id, name as Parameters<Writable['getPaintProperty']>[1]),
    (name, value) => map.setPaintProperty(id, name as never, value as never, TRUSTED),
  );
  write(
    record.layout,
    look.layout ?? {},
    name => map.getLayoutProperty(id, name as Parameters<Writable['getLayoutProperty']>[1]),
    (name, value) => map.setLayoutProperty(id, name as never, value as never, TRUSTED),
  );
  record.look = look;
}

function write(
  written: Map<string, WrittenProperty>,
  wanted: StyleProperties,
  read: (name: string) => unknown,
  set: (name: string, value: unknown) => void,
): void {
  for (const name of Object.keys(wanted)) {
    if (written.has(name)) continue;
    const prior = read(name);
    written.set(name, {prior, written: JSON.stringify(prior)});
  }
  for (const [name, property] of written) {
    const isWanted = Object.hasOwn(wanted, name);
    const value = isWanted ? wanted[name] : property.prior;
    const signature = JSON.stringify(value);
    if (signature !== property.written) {
      set(name, value);
      property.written = signature;
    }
    if (!isWanted) written.delete(name);
  }
}

const SPATIAL_OPERATIONAL = [
  'ground',
  'land',
  'parks',
  'water',
  'waterway',
  'roads',
  'building-flat',
  'street-names',
  'district-names',
];

/** The light or dark look of the sibling clients' maps; the office's street map has its own. */
export function applyOperationalMapAppearance(
  map: Writable,
  {flat = false, themeWeight = 0}: Pick<LegibilityOptions, 'flat' | 'themeWeight'> = {},
): void {
  if (map.getLayer('dispatch-land-use')) return;
  applyFlatMapLegibility(map, {flat, themeWeight});
  if (flat) return;

  const looks = flatProfile(themeWeight, {spatial: true});
  const set = (id: string, name: string, value: unknown) =>
    map.setPaintProperty(id, name as never, value as never, TRUSTED);
  for (const id of SPATIAL_OPERATIONAL.filter(candidate => map.getLayer(candidate))) {
    for (const [name, value] of Object.entries(looks.get(id)?.paint ?? {})) set(id, name, value);
  }
  if (map.getLayer('buildings-3d')) {
    set('buildings-3d', 'fill-extrusion-color', passengerThemeColor('#242628', '#aeb8b5', themeWeight));
  }
}
