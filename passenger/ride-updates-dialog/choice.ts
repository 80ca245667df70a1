import type {NativeRideUpdateStatus} from '../../shared/native-ride-updates/client.ts';

/** What the passenger can do about notifications: a line on how things stand, the main button, and the way out. */
export interface Choice {
  says: string;
  /** null hides the main button. */
  action: string | null;
  close: 'По-късно' | 'Готово';
  busy?: boolean;
}

const TURN_ON = 'Включи известията';
const CHECK = 'Провери отново';

const later = (says: string, action: string, busy = false): Choice => ({says, action, close: 'По-късно', busy});
const done = (says: string): Choice => ({says, action: null, close: 'Готово'});

/** By how far the browser, or the iOS shell, has come. */
export const AVAILABILITY = {
  checking: later('Проверяваме…', TURN_ON, true),
  unsupported: later('Отвори инсталираното приложение.', CHECK),
  unavailable: later('Известията са недостъпни в момента.', CHECK),
  blocked: later('Разреши известията за сайта от настройките на браузъра.', 'Провери разрешението'),
  retry: later('Опитай отново.', CHECK),
  conflict: later('Това устройство е свързано с друг акаунт.', CHECK),
  ready: later('', TURN_ON),
  pending: later('Включваме известията…', TURN_ON, true),
  failed: later('Известията не се включиха.', TURN_ON),
  enabled: done('Известията са включени.'),
  iosInApp: done('Статусът се обновява, когато приложението е отворено.'),
};

export type BrowserState = keyof typeof AVAILABILITY;

interface Phone {
  /** The service runs a lease. */
  active: boolean;
  /** A lease is being asked for. */
  pending: boolean;
  /** The shell can show the phone's own settings. */
  settings: boolean;
}

/** By what the phone's own service reports. */
export function nativeAvailability(status: NativeRideUpdateStatus, {active, pending, settings}: Phone): Choice {
  const usual: Choice = active ? {says: '', action: 'Изключи', close: 'Готово'} : later('', TURN_ON);
  const choices: Partial<Record<NativeRideUpdateStatus, Choice>> = {
    pending: {...usual, says: 'Включваме известията…'},
    enabled: {says: 'Известията са включени.', action: 'Изключи', close: 'Готово'},
    offline: {...(active ? usual : later('', 'Опитай отново')), says: 'Няма връзка.'},
    failed: later('Известията не се включиха.', 'Опитай отново'),
    expired: later('Известията за курса изтекоха.', TURN_ON),
    blocked: settings
      ? later('Известията са спрени от телефона.', 'Отвори настройките')
      : done('Настройки на телефона → Острел → Известия.'),
    unavailable: done('Известия за курса се включват при поръчка.'),
    signed_out: done('Сесията е изтекла.'),
  };
  return {...(choices[status] ?? usual), busy: pending || status === 'pending'};
}

const PERMISSION: Record<string, string> = {
  granted: 'Известията са разрешени.',
  denied: 'Известията са спрени от телефона.',
};

/** What the phone allows, for whoever came for the settings and not for a ride. */
export const phoneSettings = (permission: string | undefined, canAsk: boolean): Choice => ({
  says: PERMISSION[permission ?? ''] ?? '',
  action: permission === 'prompt' && canAsk ? TURN_ON : 'Настройки на известията',
  close: 'Готово',
});
