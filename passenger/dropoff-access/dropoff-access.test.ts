/*
 * Runs `suggest` and `reaches` on short routes around one known hotel and its taxi rank. One route
 * earns the suggestion; the table then alters the route, the destination or the last stop until
 * nothing is offered.
 */
import {expect, test} from 'vitest';
import type {BookingPoint, Estimate, LatLngPair} from '../../shared/records.ts';
import {reaches, suggest} from './dropoff-access.ts';

const hotel: BookingPoint = {
  lat: 42.1411589,
  lng: 24.7511159,
  address: 'Хотел Тримонциум',
  provenance: {source_url: 'https://www.openstreetmap.org/way/414328883'},
};
const RANK: LatLngPair = [42.1416471, 24.7524687];
/**
 * EAST to WEST is the approach of the known site, so a route over both passes the rank the right
 * way.
 */
const EAST: LatLngPair = [42.141817, 24.7534065];
const WEST: LatLngPair = [42.1416782, 24.7524516];
const FAR_WEST: LatLngPair = [42.1415, 24.748];
const BESIDE_HOTEL: LatLngPair = [42.1411, 24.751];
/**
 * `approximate: false` is needed for a route to count at all; leaving it undefined is not enough.
 */
const quote = (route_geometry: LatLngPair[], change: Partial<Estimate> = {}): Estimate => ({
  currency: 'EUR',
  approximate: false,
  route_geometry,
  ...change,
});
/** Past the rank in the direction of the one-way street, then the long way round to the hotel. */
const past = [EAST, WEST, FAR_WEST, [42.1395, 24.748] as LatLngPair, BESIDE_HOTEL];

test('a route that passes the rank long before the hotel offers to get out there', () => {
  expect(suggest(quote(past), hotel)).toEqual({
    target: {lat: RANK[0], lng: RANK[1], address: expect.stringContaining('Хотел Тримонциум · ')},
    title: expect.any(String),
    walking: 'Около 260 м пеша до входа',
  });
});

// From the rank straight to the hotel some 136 m remain, far below the 500 that must be saved. The
// destination at 42.1413 lies about 16 m from the known one, where 6 are allowed.
test.each<[string, Estimate, Partial<BookingPoint>?, {lat: number; lng: number}?]>([
  ['passes the rank the other way', quote([WEST, EAST, [42.1395, 24.7534], [42.1395, 24.748], BESIDE_HOTEL])],
  ['is almost there at the rank', quote([EAST, WEST, BESIDE_HOTEL])],
  ['does not end at the hotel', quote([...past, [42.14, 24.745]])],
  ['is only guessed', quote(past, {approximate: true})],
  ['is not known to be a road', quote(past, {approximate: undefined})],
  ['holds a broken point', quote([...past.slice(0, 3), [Number.NaN, 24], ...past.slice(3)])],
  ['leads to another place', quote(past), {provenance: {source_url: 'https://www.openstreetmap.org/way/1'}}],
  ['leads to a point of the place further off', quote(past), {lat: 42.1413}],
  ['visits the last stop after the rank', quote(past), {}, {lat: 42.1395, lng: 24.748}],
  ['visits the last stop right at the rank', quote(past), {}, {lat: 42.14168, lng: 24.75252}],
  ['never comes by the last stop', quote(past), {}, {lat: 42.15, lng: 24.75}],
])('a route that %s offers nothing', (_, estimate, place = {}, stop) => {
  expect(suggest(estimate, {...hotel, ...place}, stop)).toBeNull();
});

test('a stop before the rank does not matter', () => {
  // The stop is passed at 0 m and the rank at about 80 m, more than the 15 m that must lie
  // between.
  expect(suggest(quote(past), hotel, {lat: EAST[0], lng: EAST[1]})).not.toBeNull();
});

test('a route reaches the rank when it ends within a few metres of it', () => {
  const target = {lat: RANK[0], lng: RANK[1]};
  // This end is about 8.5 m from the rank, the next about 19 m; the limit is 12.
  expect(reaches(quote([EAST, [42.14172, 24.7525]]), target)).toBe(true);
  expect(reaches(quote([EAST, [42.14182, 24.7525]]), target)).toBe(false);
});
