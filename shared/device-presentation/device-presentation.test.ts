/*
 * Checks which words the administrator reads for a device: the title of the guidance, the kind and
 * the version. The rows of the table follow the order in which guidance() asks its questions.
 */
import {expect, test} from 'vitest';
import {type DeviceRecord, guidance, origin, type, version} from './device-presentation.ts';

const MADE = {id: 'pilot-20260101-test-7', app_version: 'SYNTHETIC-PILOT', os: 'Synthetic browser GPS'};
const READY = {is_authorized: true, driver_id: 'd', binding_active: 1};

test.each<[string, DeviceRecord | undefined]>([
  ['Тестов запис', MADE],
  ['Тестов запис', {presentation_origin: 'synthetic_fixture'}],
  ['Няма разрешение', undefined],
  ['Няма разрешение', {...MADE, os: 'Android'}],
  ['Няма шофьор', {...READY, driver_id: ''}],
  ['Свържи приложението', {...READY, binding_active: 0}],
  ['Изчаква връзка', {...READY, status: 'NO_HEARTBEAT'}],
  ['Устройството е свързано', {...READY, status: 'GPS_DISABLED', driver_is_online: 0}],
  ['Включи местоположението', {...READY, status: 'GPS_DISABLED'}],
  ['Ниска батерия', {...READY, status: 'LOW_BATTERY'}],
  ['Приложението е свързано', READY],
])('the administrator reads "%s" first of %j', (title, device) => {
  expect(guidance(device).title).toBe(title);
});

test('a device has a kind and a version to be read', () => {
  // One letter after the id's last digit is enough to make the record a reported device.
  expect([origin(MADE), origin({...MADE, id: `${MADE.id}x`})]).toEqual(['synthetic_fixture', 'reported_device']);
  expect([type({type: 'taxi'}), type({type: 'constructor'}), type(null)]).toEqual([
    'Автомобилно устройство',
    'Устройство',
    'Устройство',
  ]);
  // Ten times 0a makes the 20 hex digits of a release; without its first letter the name no longer
  // fits and is shown as it came.
  const release = `driver-web-${'0a'.repeat(10)}`;
  expect([release, release.slice(1), ''].map(app_version => version({app_version}))).toEqual([
    'Шофьорско приложение',
    release.slice(1),
    'Няма получена версия',
  ]);
});
