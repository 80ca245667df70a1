/*
 * Builds ride records for tests, alike except for what the caller passes.
 */
import type {RideRecord} from '../../shared/records.ts';

export const DRIVER: NonNullable<RideRecord['driver']> = {
  id: 'd1',
  name: 'Георги Димитров',
  vehicle: {make: 'Hyundai', model: 'Ioniq', plate: 'РВ 0252 ТХ', fleet_number: 252},
};

/**
 * `change` is spread last, so it wins over every field, even `status`. An undefined `version`
 * leaves the key out altogether.
 */
export const ride = (
  status: RideRecord['status'],
  version: number | undefined,
  change: Partial<RideRecord> = {},
): RideRecord => ({
  id: 'r1',
  ride_number: 48213,
  status,
  ...(version !== undefined && {version}),
  pickup: {lat: 42.1437, lng: 24.7496, address: 'ул. „Железарска“ 12'},
  dropoff: {lat: 42.1414, lng: 24.7219, address: 'бул. „Перущица“ 8', name: 'Мол Пловдив'},
  driver: DRIVER,
  times: {requested_at: '2026-06-01T09:00:00.000Z', assigned_at: '2026-06-01T09:01:00.000Z'},
  payment_method: 'cash',
  ...change,
});
