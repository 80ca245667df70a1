import {WrongInput} from './input.ts';

export const SAY = {
  offline: 'Няма интернет. Свържи се и опитай отново.',
  settling: 'Изчакваме предишната заявка. Опитай след малко.',
  unconfirmed: 'Входът не е потвърден. Опитай отново.',
  stuck: 'Не успяхме да продължим. Опитай отново.',
  codeExpired: 'Кодът изтече. Поискай нов код.',
  startOver: 'Времето за регистрация изтече. Въведи номера отново.',
  confirmEmail: 'Потвърди имейла отново.',
};

export interface Refusal {
  /** Instead of the server's own words. */
  say: string;
  /** Where the passenger goes on; without it, the step stays. */
  from?: 'phone' | 'email_login';
  /** The consents were given for an identity that has to be confirmed again. */
  untick?: true;
}

export const LAPSED: Refusal = {say: 'Времето за вход изтече. Въведи номера отново.', from: 'phone'};

/** The refusals that the client knows by name. */
export const REFUSALS: Record<string, Refusal> = {
  AUTH_FLOW_EXPIRED: LAPSED,
  AUTH_FLOW_CHANGED: LAPSED,
  EMAIL_REGISTRATION_EXPIRED: {say: SAY.confirmEmail, from: 'email_login', untick: true},
  GOOGLE_FLOW_EXPIRED: {say: 'Входът с Google изтече. Продължи с Google отново.', from: 'phone', untick: true},
  AUTH_LEGAL_CHANGED: {say: 'Условията са обновени. Прегледай ги отново.', from: 'phone'},
  REGISTRATION_REQUIRED: {say: 'За този номер е необходима регистрация.'},
  GOOGLE_ACCOUNT_LINK_REQUIRED: {say: 'Този номер вече има акаунт. Влез с телефона и паролата си.'},
};

export class FlowLapsed extends Error {
  readonly code: string;

  constructor(message: string, code: string) {
    super(message);
    this.code = code;
  }
}

export const messageOf = (failure: unknown) => (failure instanceof Error ? failure.message : '');

export const wrongInput = (failure: unknown) => (failure instanceof WrongInput ? failure.input : null);
