/*
 * Checks, one table for each function, the words in which a ride's places, ratings, distances and
 * road stop are told.
 */
import {expect, test} from 'vitest';
import type {RideRecord} from '../../shared/records.ts';
import {activeRoadStop, placeLabel, ratingText, roadDistance} from './ride-words.ts';

// The city is dropped whatever its case or spacing. A name wins over the address, except where the
// address is only a chosen point.
test.each([
  [{address: 'Пловдив, ул. „Железарска“ 12'}, 'ул. „Железарска“ 12'],
  [{address: 'гр. ПЛОВДИВ,   бул. „Руски“ 1'}, 'бул. „Руски“ 1'],
  [{address: 'бул. „Перущица“ 8', name: 'Мол Пловдив'}, 'Мол Пловдив'],
  [{address: 'Избрана точка: 42.14, 24.75', name: 'Мол'}, 'Посочено място на картата'],
  [null, 'Посочено място на картата'],
])('the place %j is called %s', (place, label) => {
  expect(placeLabel(place)).toBe(label);
});

test.each([
  [5, 1, '5.0 / 5 · 1 оценка'],
  [4.86, 212, '4.9 / 5 · 212 оценки'],
  [undefined, 0, 'Още няма оценки'],
  [4.9, undefined, 'Оценката е недостъпна'],
  [undefined, 12, 'Оценката е недостъпна'],
])('%s from %s ratings reads %s', (rating, rating_count, text) => {
  // Absent values are left out of the record and not passed as undefined, but a count of 0 is
  // kept: it means no ratings yet.
  expect(ratingText({id: 'd1', ...(rating && {rating}), ...(rating_count !== undefined && {rating_count})})).toBe(text);
});

// Distances round to ten metres, with 10 as the least; 995 would round to 1000 and so turns into
// kilometres.
test.each([
  [4, '10 м'],
  [214, '210 м'],
  [994, '990 м'],
  [995, '1,0 км'],
  [2340, '2,3 км'],
])('%s m are told as %s', (metres, text) => {
  expect(roadDistance(metres)).toBe(text);
});

// A latitude of 91 is out of range and gives no stop.
test.each([
  ['assigned', {lat: 42.1, lng: 24.7, offset_m: 38, road_name: 'бул. „Руски“'}, 'бул. „Руски“'],
  ['waiting', {lat: 42.1, lng: 24.7, offset_m: 38, road_name: ''}, 'До улицата'],
  ['in_progress', {lat: 42.1, lng: 24.7, offset_m: 38}, undefined],
  ['assigned', {lat: 91, lng: 24.7, offset_m: 38}, undefined],
  ['assigned', null, undefined],
] as const)('a car that is %s for the stop %j halts at %s', (status, vehicle_pickup, address) => {
  expect(activeRoadStop({status, vehicle_pickup} as RideRecord)?.address).toBe(address);
});
