/*
 * Checks the texts of the boarding window by handing `windowWords` rides from the `ride` fixture
 * with a few fields replaced. The table stays in the boarding phase and varies the car, the stop,
 * the two ends of the trip and the waiting time; a last test looks at departing.
 */
import {expect, test} from 'vitest';
import type {RideRecord} from '../../shared/records.ts';
import {DRIVER, ride} from './boarding.fixture.ts';
import {windowWords} from './words.ts';

/**
 * Lends its coordinates to the row about a bare point, whose address repeats them with five
 * decimals.
 */
const pickup = {lat: 42.1437, lng: 24.7496, address: 'ул. „Железарска“ 12'};

// Latitude 142 lies outside the range of the globe, so that stop is passed over, road name and
// all, and the pickup address is told.
test.each<[string, Partial<RideRecord>, Partial<ReturnType<typeof windowWords>>]>([
  [
    'number and plate',
    {},
    {identityLabel: 'Номер на таксито', number: '№252', registration: 'РВ 0252 ТХ', copy: 'ул. „Железарска“ 12'},
  ],
  [
    'a plate only',
    {driver: {...DRIVER, vehicle: {plate: 'РВ 0252 ТХ'}}},
    {identityLabel: 'Регистрационен номер', number: 'РВ 0252 ТХ', registration: ''},
  ],
  ['an unknown car', {driver: {...DRIVER, vehicle: {}}}, {identityLabel: 'Автомобил', number: 'Твоето такси'}],
  [
    'a stop by the road',
    {vehicle_pickup: {lat: 42, lng: 24, offset_m: 40, road_name: 'бул. „Шести септември“'}},
    {copy: 'бул. „Шести септември“'},
  ],
  [
    'a stop that is nowhere',
    {vehicle_pickup: {lat: 142, lng: 24, offset_m: 40, road_name: 'ул.'}},
    {copy: 'ул. „Железарска“ 12'},
  ],
  ['a bare point on the map', {pickup: {...pickup, address: 'Избрана точка: 42.14370, 24.74960'}}, {copy: ''}],
  ['a destination', {}, {toRoute: 'Покажи маршрута до Мол Пловдив'}],
  ['a ride without a destination', {dropoff: {lat: 42, lng: 24, address: ''}}, {toRoute: 'Покажи маршрута на картата'}],
  ['free waiting', {waiting: {free_wait_min: 5}}, {freeWaiting: 'Безплатно изчакване до 5 мин.'}],
  ['no free waiting', {waiting: {free_wait_min: 0}}, {freeWaiting: ''}],
])('a window about %s', (_, record, words) => {
  // `toMatchObject` compares only the fields that a row names.
  expect(windowWords({phase: 'boarding', ride: ride('waiting', 1, record)})).toMatchObject(words);
});

test('once the ride starts only the way is told', () => {
  const record = ride('in_progress', 2, {pickup_pin: '4186', waiting: {free_wait_min: 5}});
  expect(windowWords({phase: 'departing', ride: record})).toMatchObject({
    heading: 'Потегляме',
    copy: 'Към Мол Пловдив',
  });
});
