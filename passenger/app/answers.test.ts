/*
 * Sends one unusable coordinate pair through rideFrom, quoteFrom and accountFrom and checks that
 * only the place it spoils is lost. The same pair serves as pickup, stop, vehicle spot and point
 * of the route, so every row of the table tries both the object shapes and the pair shape of
 * fitted.
 */
import {expect, test} from 'vitest';
import type {RideRecord} from '../../shared/records.ts';
import {accountFrom, quoteFrom, rideFrom} from './answers.ts';

const HERE = {lat: 42.1437, lng: 24.7496, address: 'ул. „Железарска“ 12'};
const LINE = [
  [42.1437, 24.7496],
  [42.1414, 24.7219],
];

// 1e300 is a finite number, so only the check of the range can refuse it; 90.01 lies just past the
// last latitude, 90.
test.each([
  ['off the earth', {lng: 1e300}],
  ['beyond the pole', {lat: 90.01}],
  ['without a longitude', {lng: null}],
])('a place %s is none, and costs nothing else of a record', (_, wrong) => {
  const nowhere = {...HERE, ...wrong};
  const line = [LINE[0], [nowhere.lat, nowhere.lng], LINE[1]];
  const ride = {
    id: 'r1',
    status: 'assigned',
    times: {},
    pickup: nowhere,
    dropoff: HERE,
    stops: [nowhere, HERE],
    vehicle_pickup: {...wrong, offset_m: 12},
    route_geometry: line,
  } as unknown as RideRecord;

  expect(rideFrom(ride)).toEqual({
    ...ride,
    pickup: {...HERE, lat: Number.NaN, lng: Number.NaN}, // whoever cannot draw it still reads the address
    stops: [HERE],
    vehicle_pickup: {offset_m: 12},
    route_geometry: LINE,
  });
  expect(quoteFrom({route_geometry: line})).toEqual({route_geometry: LINE});
  expect(accountFrom({favorites: [nowhere, HERE]})?.favorites).toEqual([HERE]);
});
