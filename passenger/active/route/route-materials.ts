import {passengerThemeColor} from '../style/native-graphite.ts';
import {byGroundScale, type Expression, pixelsPerMetre} from '../style/style-expressions.ts';

/*
 * One calibration for every way in which the route is drawn. Its body has a fixed width in metres, so that it stays
 * beside the car what it is on the road, and a floor in pixels that keeps it readable from afar.
 */

/** Bottom to top. */
export const ROUTE_LAYERS = ['shadow', 'glow', 'casing', 'line', 'core'] as const;
export type RouteLayer = (typeof ROUTE_LAYERS)[number];

interface RouteMaterial {
  readonly color: string;
  readonly opacity: number;
  readonly scale: number; // of the body's width
  readonly add: number; // CSS pixels on top
  readonly blur: number; // CSS pixels, at least
  readonly softness?: number; // share of the layer's width that is blurred
}

interface RouteProfile {
  readonly metres: number;
  readonly minimumPixels: number;
  /** Pairs of zoom and width between which the width doubles with each level. */
  readonly stops: readonly number[];
  readonly layers: Readonly<Record<RouteLayer, RouteMaterial>>;
}

type Colors = Partial<Record<RouteLayer, string>>;

const NEAREST = 22;
const THEME_STEPS = 64;

function layer(color: string, opacity: number, scale: number, add: number, blur: number): RouteMaterial {
  return Object.freeze({color, opacity, scale, add, blur});
}

function profile(metres: number, minimumPixels: number, layers: Record<RouteLayer, RouteMaterial>): RouteProfile {
  const floorZoom = Math.log2(minimumPixels / (metres * pixelsPerMetre(0)));
  return Object.freeze({
    metres,
    minimumPixels,
    stops: Object.freeze([12, minimumPixels, floorZoom, minimumPixels, NEAREST, metres * pixelsPerMetre(NEAREST)]),
    layers: Object.freeze(layers),
  });
}

/** Narrower than the car, so that its luminous paint stays inside the car's own strip. */
const ACTIVE = profile(2.7, 3.2, {
  shadow: layer('#050505', 0.24, 1, 2, 1),
  glow: layer('#74ff99', 0, 1, 0, 0),
  casing: layer('#193c2d', 0.68, 1, 1.4, 0.35),
  line: layer('#8ceaa1', 1, 1, 0, 0),
  core: Object.freeze({...layer('#d3f8d9', 0.44, 0.24, 0, 0.35), softness: 0.1}),
});

const PICKUP = profile(1.65, 2.2, {
  shadow: layer('#02050a', 0.26, 1, 2.6, 1.5),
  glow: layer('#b9d0df', 0.07, 1, 2.2, 1.2),
  casing: layer('#394c5c', 0.64, 1, 1.2, 0.5),
  line: layer('#a9b6c2', 1, 1, 0, 0.25),
  core: layer('#d5e5ef', 0.34, 0.42, 0, 0.65),
});

const BOOKING = profile(1.45, 3, {
  shadow: layer('#0d0d10', 0, 1, 0, 0),
  glow: layer('#e4dfda', 0, 1, 0, 0),
  casing: layer('#242127', 0.24, 1, 1, 0.1),
  line: layer('#e4dfda', 1, 1, 0, 0),
  core: layer('#e4dfda', 0, 1, 0, 0),
});

// On sunlit streets a bright body loses its contrast: the day darkens it and changes nothing else.
const LIGHT_ACTIVE_COLORS: Colors = {glow: '#5aab75', casing: '#123b24', line: '#12552e', core: '#b7f09f'};
const LIGHT_PICKUP_COLORS: Colors = {glow: '#6b9b80', casing: '#203d30', line: '#334b43', core: '#cce1d5'};
const LIGHT_BOOKING_COLORS: Colors = {casing: '#f4f1f6', line: '#28242e'};

/** The profile at every step between night and day, so that a change of theme only looks one up. */
function themes(night: RouteProfile, day: Colors): readonly RouteProfile[] {
  const at = (step: number): RouteProfile => {
    const layers = {...night.layers};
    for (const name of ROUTE_LAYERS) {
      const color = passengerThemeColor(
        night.layers[name].color,
        day[name] ?? night.layers[name].color,
        step / THEME_STEPS,
      );
      layers[name] = Object.freeze({...night.layers[name], color});
    }
    return Object.freeze({...night, layers: Object.freeze(layers)});
  };
  return [night, ...Array.from({length: THEME_STEPS}, (_, i) => at(i + 1))];
}

const ACTIVE_THEMES = themes(ACTIVE, LIGHT_ACTIVE_COLORS);
const PICKUP_THEMES = themes(PICKUP, LIGHT_PICKUP_COLORS);
const BOOKING_THEMES = themes(BOOKING, LIGHT_BOOKING_COLORS);

export function passengerRouteProfile(mode = 'navigation', themeWeight = 0): RouteProfile {
  const weight = Number.isFinite(themeWeight) ? Math.min(1, Math.max(0, themeWeight)) : 0;
  const palette = mode === 'approach' ? PICKUP_THEMES : mode === 'explore' ? BOOKING_THEMES : ACTIVE_THEMES;
  return palette[Math.round(weight * THEME_STEPS)] ?? ACTIVE;
}

/** The same arithmetic that the renderer does with the stops. */
function bodyWidth({stops, minimumPixels}: RouteProfile, zoom: number): number {
  let width = minimumPixels;
  for (let i = 0; i + 3 < stops.length; i += 2) {
    const [z0 = 0, w0 = 0, z1 = 0, w1 = 0] = stops.slice(i, i + 4);
    const distance = Math.min(z1 - z0, Math.max(0, zoom - z0));
    width = w0 + ((w1 - w0) * (2 ** distance - 1)) / (2 ** (z1 - z0) - 1);
    if (zoom <= z1) break;
  }
  return width;
}

const materialOf = (mode: string, layerName: string): RouteMaterial | undefined => {
  const {layers} = passengerRouteProfile(mode);
  return Object.hasOwn(layers, layerName) ? layers[layerName as RouteLayer] : undefined;
};

/** CSS pixels of one layer of the route; 0 for a layer that does not exist. */
export function passengerRouteWidth(mode?: string, layerName = 'line', zoom = 17): number {
  const material = materialOf(mode ?? 'navigation', layerName);
  if (!material) return 0;
  return bodyWidth(passengerRouteProfile(mode), Number.isFinite(zoom) ? zoom : 17) * material.scale + material.add;
}

export function passengerRouteWidthExpression(mode: string, layerName: string): Expression {
  const zooms = passengerRouteProfile(mode).stops.filter((_, i) => i % 2 === 0);
  return byGroundScale(...zooms.map((zoom): [number, number] => [zoom, passengerRouteWidth(mode, layerName, zoom)]));
}

/** CSS pixels of edge blur. It grows with the physical width: a fixed feather looks like a hard edge from close by. */
export function passengerRouteBlur(mode: string, layerName: string, zoom: number): number {
  const material = materialOf(mode, layerName);
  if (!material) return 0;
  return Math.max(material.blur, passengerRouteWidth(mode, layerName, zoom) * (material.softness ?? 0));
}

/**
 * The renderer takes the zoom only as the outermost input, so the place where the soft share overtakes the fixed blur
 * is a stop of its own instead of a maximum.
 */
export function passengerRouteBlurExpression(mode: string, layerName: string): Expression | number {
  const material = materialOf(mode, layerName);
  if (!material?.softness) return material?.blur ?? 0;

  const {metres, stops} = passengerRouteProfile(mode);
  const {blur, softness, add, scale} = material;
  const overtaken = Math.log2((blur / softness - add) / (metres * scale * pixelsPerMetre(0)));
  const zooms = [...new Set([12, stops[2] ?? 12, overtaken, NEAREST])]
    .filter(zoom => zoom >= 12 && zoom <= NEAREST)
    .sort((a, b) => a - b);
  return byGroundScale(...zooms.map((zoom): [number, number] => [zoom, passengerRouteBlur(mode, layerName, zoom)]));
}

/** `#rrggbb` as shader channels. */
export function passengerRouteColor(hex: string): [red: number, green: number, blue: number] {
  const channel = (from: number) => Number.parseInt(hex.slice(from, from + 2), 16) / 255;
  return [channel(1), channel(3), channel(5)];
}
