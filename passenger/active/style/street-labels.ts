import {bulgarianName, byProperty, byZoom, expression} from './style-expressions.ts';

/** Avenues whose full name is longer than any stretch of them on the screen. */
const SHORT_NAMES = {'Цар Борис III Обединител': 'Цар Борис III'};

const startsWith = (prefix: string) =>
  expression('==', ['downcase', ['slice', bulgarianName, 0, prefix.length]], prefix);
const without = (prefix: string) => expression('slice', bulgarianName, prefix.length);

const withoutKind = expression(
  'case',
  startsWith('бул. '),
  without('бул. '),
  startsWith('ул. '),
  without('ул. '),
  bulgarianName,
);

/** A street's name as the map writes it: the map shows that it is a street. */
export const passengerStreetName = expression('match', withoutKind, ...Object.entries(SHORT_NAMES).flat(), withoutKind);

/** The more important street is named first when there is room for one. */
export const passengerStreetOrder = byProperty(
  'class',
  {'motorway trunk primary': 0, secondary: 1, tertiary: 2, minor: 3},
  4,
);

const size = (main: number, others: number) => byProperty('class', {'motorway trunk primary': main}, others);
export const passengerStreetSize = byZoom([14, size(12.5, 11)], [17, size(14, 12.5)], [20, size(15, 13.5)]);
