/** A device through which a driver sends positions, as the server describes it. */
export interface DeviceRecord {
  id?: string;
  type?: string;
  app_version?: string;
  os?: string;
  status?: string;
  /** 0 while the driver is off shift. */
  driver_is_online?: number;
  presentation_origin?: string;
  is_authorized?: boolean | number;
  driver_id?: string | null;
  binding_active?: boolean | number;
}

type Device = DeviceRecord | null | undefined;

/**
 * A Map finds nothing under inherited names, so a type such as `constructor` gets the general
 * word.
 */
const TYPES = new Map([
  ['phone', 'Телефон'],
  ['tablet', 'Таблет'],
  ['taxi', 'Автомобилно устройство'],
  ['terminal', 'Терминал'],
]);

/** Records made for trying the service out have no device behind them. */
export function origin(device: Device): 'synthetic_fixture' | 'reported_device' {
  // All three fields have to fit: `pilot-20260101-test-7` with another os is still a reported
  // device.
  const made =
    /^pilot-\d{8}-test-\d+$/.test(device?.id ?? '') &&
    device?.app_version === 'SYNTHETIC-PILOT' &&
    device.os === 'Synthetic browser GPS';
  return made ? 'synthetic_fixture' : 'reported_device';
}

export const type = (device: Device): string => TYPES.get(device?.type ?? '') ?? 'Устройство';

export function version(device: Device): string {
  // An empty string counts as no version, which ?? would let through.
  const reported = device?.app_version || 'Няма получена версия';
  return /^driver-web-[0-9a-f]{20}$/.test(reported) ? 'Шофьорско приложение' : reported;
}

/**
 * A missing driver_is_online is not 0, so such a device is not taken for one between shifts.
 */
export const betweenShifts = (device: Device): boolean =>
  device?.status === 'GPS_DISABLED' && device.driver_is_online === 0;

/** What the administrator sees first, and what to do next. */
export function guidance(device: Device): {title: string; detail: string} {
  const says = (title: string, detail: string) => ({title, detail});
  // Without a device all of these are undefined, and the answer is the missing permission.
  const {status, presentation_origin, is_authorized, driver_id, binding_active} = device ?? {};
  const meter = 'Таксиметровият апарат се назначава отделно към този автомобил и устройство.';

  if (presentation_origin === 'synthetic_fixture' || origin(device) === 'synthetic_fixture') {
    return says('Тестов запис', 'Създаден за проверка на GPS. Не представлява физически телефон, таблет или апарат.');
  }
  // The checks go from permission through driver to binding, so the first step still missing is
  // named; 0 and an empty string count as missing.
  if (!is_authorized) return says('Няма разрешение', 'Администратор трябва да разреши този телефон или таблет.');
  if (!driver_id) return says('Няма шофьор', 'Свържете устройството с шофьор преди издаване на код.');
  if (!binding_active) {
    return says(
      'Свържи приложението',
      'Издайте код и го въведете в шофьорското приложение на този телефон или таблет.',
    );
  }
  if (status === 'NO_HEARTBEAT') {
    return says('Изчаква връзка', 'Отворете шофьорското приложение на свързаното устройство.');
  }
  // Has to come before the next check: both ask for GPS_DISABLED, and a driver off shift would
  // else be told to switch the location on.
  if (betweenShifts(device)) {
    return says('Устройството е свързано', 'Шофьорът е извън смяна. GPS се изпраща след започване на смяната.');
  }
  if (status === 'GPS_DISABLED') {
    return says('Включи местоположението', 'Разрешете местоположението от шофьорското приложение.');
  }
  // Any other status, even an unknown one, reads as connected.
  return says(status === 'LOW_BATTERY' ? 'Ниска батерия' : 'Приложението е свързано', meter);
}
