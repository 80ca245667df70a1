import {METRES_PER_DEGREE, validPair, validPosition} from '../../shared/ground.ts';
import type {BookingPoint, Estimate, LatLng, LatLngPair} from '../../shared/records.ts';

/** A place to get out beside the destination, where the entrance itself cannot be driven up to. */
export interface DropoffSuggestion {
  target: BookingPoint;
  title: string;
  walking: string;
}

interface KnownSite {
  /** The map element of the place; destinations found by the address search name theirs. */
  placeUrl: string;
  destination: LatLngPair;
  taxiRank: LatLngPair;
  /** The way in which the one-way street beside the rank is driven. */
  approach: [from: LatLngPair, to: LatLngPair];
  title: string;
  address: string;
  walking: string;
  /** Metres of the trip that getting out early must save. */
  minRemaining: number;
}

const KNOWN_SITES: KnownSite[] = [
  {
    placeUrl: 'https://www.openstreetmap.org/way/414328883',
    destination: [42.1411589, 24.7511159],
    taxiRank: [42.1416471, 24.7524687],
    approach: [
      [42.141817, 24.7534065],
      [42.1416782, 24.7524516],
    ],
    title: 'Слез на ул. „Капитан Райчо“',
    address: 'Хотел Тримонциум · ул. „Капитан Райчо“',
    walking: 'Около 260 м пеша до входа',
    minRemaining: 500,
  },
];

/** Metres. */
const NEAR = {place: 6, routeEnd: 45, rank: 12, stop: 18, afterStop: 15, reached: 12};
const SAME_WAY = 0.7; // cosine between two directions
const LONGEST_ROUTE = 50_000; // points

type Offset = [north: number, east: number];

function offset([lat, lng]: LatLngPair, to: LatLngPair): Offset {
  const eastward = METRES_PER_DEGREE * Math.cos((lat * Math.PI) / 180);
  return [(to[0] - lat) * METRES_PER_DEGREE, (to[1] - lng) * eastward];
}

const dot = (one: Offset, other: Offset) => one[0] * other[0] + one[1] * other[1];
const distance = (from: LatLngPair, to: LatLngPair) => Math.hypot(...offset(from, to));

const pairOf = (point: LatLng | null | undefined): LatLngPair | null =>
  validPosition(point) ? [point.lat, point.lng] : null;

/** The route of a quote, when it follows real roads. */
function roadRoute({approximate, route_geometry: line}: Estimate): LatLngPair[] | null {
  const whole = approximate === false && Array.isArray(line) && line.length >= 2 && line.length <= LONGEST_ROUTE;
  return whole && line.every(validPair) ? line : null;
}

/** How far along the line it last comes within `tolerance` metres of the target, and how long the line is. */
function lastPass(
  line: LatLngPair[],
  target: LatLngPair,
  tolerance: number,
  direction?: Offset,
): {at: number | null; total: number} {
  let at: number | null = null;
  let total = 0;
  for (const [index, to] of line.entries()) {
    const from = line[index - 1];
    if (!from) continue;
    const way = offset(from, to);
    const length = Math.hypot(...way);
    if (length === 0) continue;

    const aside = offset(from, target);
    const share = Math.min(1, Math.max(0, dot(aside, way) / length ** 2));
    const miss = Math.hypot(aside[0] - way[0] * share, aside[1] - way[1] * share);
    const sameWay = !direction || dot(way, direction) >= SAME_WAY * length * Math.hypot(...direction);
    if (miss <= tolerance && sameWay) at = total + length * share;
    total += length;
  }
  return {at, total};
}

/** Another place to get out, when the quoted route drives past it long before it reaches the destination. */
export function suggest(
  quote: Estimate,
  destination: BookingPoint,
  lastStop: LatLng | null = null,
): DropoffSuggestion | null {
  const line = roadRoute(quote);
  const place = pairOf(destination);
  const end = line?.at(-1);
  if (!line || !place || !end) return null;

  const site = KNOWN_SITES.find(
    known => known.placeUrl === destination.provenance?.source_url && distance(known.destination, place) <= NEAR.place,
  );
  if (!site || distance(end, place) > NEAR.routeEnd) return null;

  const {at, total} = lastPass(line, site.taxiRank, NEAR.rank, offset(...site.approach));
  if (at === null || total - at < site.minRemaining) return null;

  if (lastStop) {
    const stop = pairOf(lastStop);
    const visited = stop && lastPass(line, stop, NEAR.stop).at;
    if (typeof visited !== 'number' || at - visited <= NEAR.afterStop) return null;
  }
  const [lat, lng] = site.taxiRank;
  return {target: {lat, lng, address: site.address}, title: site.title, walking: site.walking};
}

export function reaches(quote: Estimate, target: LatLng): boolean {
  const end = roadRoute(quote)?.at(-1);
  const place = pairOf(target);
  return end !== undefined && place !== null && distance(end, place) <= NEAR.reached;
}
