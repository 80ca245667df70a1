import type {DeliveryStatus, FlowPurpose, PassengerAuthConfig, ServerStep} from '../../shared/records.ts';
import type {Input} from './input.ts';

export type FlowStep = 'phone' | 'authenticated' | ServerStep;

/** The sign-in configuration as the screen reads it: its parts are always there, empty when the server sent none. */
type FlowConfig = PassengerAuthConfig & Required<Pick<PassengerAuthConfig, 'legal' | 'google' | 'guest' | 'local'>>;

/** An identity that Google has confirmed and that has no account yet. */
export interface GoogleProfile {
  email: string;
  first_name: string;
  last_name: string;
  email_proof: 'google' | 'email_code';
  registration_available: boolean;
  registration_unavailable_reason: string;
}

/** What the flow remembers for the screen. Moments are ms since the epoch, 0 for none. */
export interface FlowMemory {
  step: FlowStep;
  /** As last entered, in its one form; it outlives a reset. */
  phone: string;
  phoneHint: string;
  emailHint: string;
  purpose: FlowPurpose;
  busy: boolean;
  /** The message to show; empty for none. */
  error: string;
  /** What the message is about, when it is something that the passenger has typed or ticked. */
  wrong: Input | null;
  configLoading: boolean;
  /** Null before the first answer and after a failed one. */
  config: PassengerAuthConfig | null;
  /** Of the code in the verification steps; null elsewhere. */
  deliveryStatus: DeliveryStatus | null;
  deliveryMessage?: string;
  /** A demonstration code that the server chose to send along. */
  devCode?: string | null;
  resendAt: number;
  codeExpiresAt: number;
  flowExpiresAt: number;
  googleProfile?: GoogleProfile | null;
  /** Proven by a code and without an account. */
  verifiedEmail?: string | null;
  /** Set for an account that can sign in with Google only. */
  signInMethods?: ['google'] | null;
}

export interface IdentityFlowState extends FlowMemory {
  config: FlowConfig | null;
  online: boolean;
  /** Whole seconds. */
  resendAfter: number;
  codeExpiresIn: number;
}

/** What every new flow starts from; the phone number and the configuration stay. */
export const firstStep = () =>
  ({
    step: 'phone',
    phoneHint: '',
    emailHint: '',
    purpose: 'registration',
    error: '',
    wrong: null,
    deliveryStatus: null,
    devCode: null,
    resendAt: 0,
    codeExpiresAt: 0,
    flowExpiresAt: 0,
    googleProfile: null,
    verifiedEmail: null,
    signInMethods: null,
  }) satisfies Partial<FlowMemory>;

export function configCopy(config: PassengerAuthConfig): FlowConfig {
  const {legal, google, guest, local} = config;
  return {...config, legal: {...legal}, google: {...google}, guest: {...guest}, local: {...local}};
}

const OPAQUE = /^[A-Za-z0-9_-]{43}$/;
export const isOpaqueToken = (value: unknown): value is string => typeof value === 'string' && OPAQUE.test(value);

export const isVerification = (step: FlowStep) => step === 'phone_verification' || step === 'email_verification';

/** Whether a passenger without an account may register from the present step. */
export function registrationOpen({step, config, googleProfile}: Pick<FlowMemory, 'step' | 'config' | 'googleProfile'>) {
  const open = config?.registration_available === true;
  if (step !== 'google_registration') return open;
  return config?.google?.registration_available === true && (googleProfile?.email_proof === 'google' || open);
}

/** With registration closed, a new number can still ride as a guest. */
export const guestsInstead = ({config}: Pick<FlowMemory, 'config'>) =>
  config?.registration_available !== true && config?.guest?.available === true;

/** The one thing that a step asks for: the server's refusal of it stands at its field. */
export const ASKED: Partial<Record<FlowStep, Input>> = {
  phone: 'phone',
  email_login: 'email',
  password: 'password',
  local_login: 'password',
  reset_password: 'password',
  phone_verification: 'code',
  email_verification: 'code',
};
