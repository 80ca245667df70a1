import {statedNumber} from '../roads/stated-number.ts';
import {byGroundScale, byProperty, type Expression, expression, get} from './style-expressions.ts';

const CLASS_METRES = {river: 4, canal: 3, stream: 1.4, drain: 1, ditch: 0.8};
const OTHER_METRES = 1.4;
const STATED = {least: 0.3, most: 200}; // metres; a stated width outside is a mistake of the map data

const METRES: ReadonlyMap<unknown, number> = new Map(Object.entries(CLASS_METRES));

/** Metres across a watercourse. */
export function surfaceWaterwayWidth(properties: Readonly<Record<string, unknown>> = {}): number {
  const stated = statedNumber(properties['width_m'] ?? properties['width']);
  return stated >= STATED.least && stated <= STATED.most ? stated : (METRES.get(properties['class']) ?? OTHER_METRES);
}

/** A watercourse as wide on the map as it is on the ground; from afar narrow ones keep a faint line. */
export function surfaceWaterwayWidthExpression(): Expression {
  const stated = ['to-number', ['coalesce', get('width_m'), get('width')], 0];
  const usual = byProperty('class', CLASS_METRES, OTHER_METRES);
  const metres = ['case', ['all', ['>=', stated, STATED.least], ['<=', stated, STATED.most]], stated, usual];
  const width = (zoom: number) =>
    expression('*', metres, (512 * 2 ** zoom) / (40075016.686 * Math.cos((42.14 * Math.PI) / 180)));
  return byGroundScale([14, expression('max', 0.35, width(14))], [16, width(16)], [24, width(24)]);
}
