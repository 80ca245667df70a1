import type {ExpressionSpecification} from 'maplibre-gl';

/** A value of the style language: a plain one, or an expression still to be evaluated. */
export type StyleValue = string | number | boolean | readonly unknown[];
export type Expression = ExpressionSpecification;
/** Paint or layout properties by name. */
export type StyleProperties = Readonly<Record<string, StyleValue>>;

/** The renderer's types spell out every operator; expressions that are put together at run time pass here. */
export const expression = (...parts: readonly unknown[]) => parts as unknown as Expression;

export const get = (property: string) => expression('get', property);

/** Changes evenly between the stops and holds still outside them. */
export const byZoom = (...stops: readonly (readonly [zoom: number, value: StyleValue])[]) =>
  expression('interpolate', ['linear'], ['zoom'], ...stops.flat());

/** Doubles with every zoom level, as everything does that has a fixed size on the ground. */
export const byGroundScale = (...stops: readonly (readonly [zoom: number, value: StyleValue])[]) =>
  expression('interpolate', ['exponential', 2], ['zoom'], ...stops.flat());

/** One value for each list of property values, written as `'a b c'`, and one for all others. */
export const byProperty = (property: string, values: Readonly<Record<string, StyleValue>>, others: StyleValue) =>
  expression(
    'match',
    get(property),
    ...Object.entries(values).flatMap(([names, value]) => [names.split(' '), value]),
    others,
  );

export const isOneOf = (property: string, names: string) =>
  expression('match', get(property), names.split(' '), true, false);

/** A number property, or `absent` where the feature has none. */
export const numberOr = (property: string, absent: number) => expression('coalesce', get(property), absent);

export const bulgarianName = expression('coalesce', get('name:bg'), get('name'), '');

/** CSS pixels of a metre on the ground at the latitude of Plovdiv; the renderer's world is 512 pixels at zoom 0. */
export function pixelsPerMetre(zoom: number): number {
  return (512 * 2 ** zoom) / (2 * Math.PI * 6371008.8 * Math.cos((42.14 * Math.PI) / 180));
}
