import type {DeliveryStatus, PassengerAuthConfig, ServerStep} from '../../shared/records.ts';
import {type FlowMemory, type FlowStep, firstStep} from './flow-state.ts';
import type {Input} from './input.ts';
import type {CodeSent, FlowTicket} from './server-answer.ts';

/** What the ways in share and no snapshot shows. */
interface Held {
  flowToken: string | null;
  /** Where the code went with which the passenger signs in. */
  signInEmail: string | null;
  /** Google's word, which came while there was no network. */
  waitingCompletion: string | null;
}

type Arrival = Pick<FlowMemory, 'googleProfile' | 'signInMethods'> &
  Partial<Pick<FlowMemory, 'phoneHint' | 'emailHint' | 'purpose'>> & {step: ServerStep};

export type Progress = ReturnType<typeof createProgress>;

/**
 * How far one sign-in has come. All ways in may read it; it changes only through the operations below, each of which is
 * something that happens on the way. Whoever calls one tells the screen.
 */
export function createProgress() {
  const state: FlowMemory = {...firstStep(), phone: '', busy: false, configLoading: true, config: null};
  const held: Held = {flowToken: null, signInEmail: null, waitingCompletion: null};

  return {
    state: state as Readonly<FlowMemory>,
    held: held as Readonly<Held>,

    // ---------- requests ----------

    beginRequest() {
      state.busy = true;
      state.error = '';
    },
    endRequest() {
      state.busy = false;
    },
    /** What the passenger reads, and which of their input it is about. */
    refuse(error: string, wrong: Input | null = null) {
      state.error = error;
      state.wrong = wrong;
    },

    // ---------- the server's flow ----------

    holdFlow({token, expiresAt}: FlowTicket) {
      held.flowToken = token;
      state.flowExpiresAt = expiresAt;
    },
    /** The server has named the next step. */
    reach(arrival: Arrival) {
      if (arrival.step === 'email_registration') state.verifiedEmail = held.signInEmail;
      Object.assign(state, arrival, {error: '', deliveryStatus: null} satisfies Partial<FlowMemory>);
    },
    enterAccount() {
      held.flowToken = null;
      held.signInEmail = null;
      Object.assign(state, {
        step: 'authenticated',
        busy: false,
        error: '',
        deliveryStatus: null,
        verifiedEmail: null,
      } satisfies Partial<FlowMemory>);
    },
    /** The confirmed Google identity belongs to an account that signs in otherwise. */
    meetExistingAccount(error: string) {
      held.flowToken = null;
      Object.assign(state, {
        step: 'phone',
        signInMethods: null,
        googleProfile: null,
        deliveryStatus: null,
        error,
        wrong: null,
      } satisfies Partial<FlowMemory>);
    },

    // ---------- codes ----------

    sendCode({resendAt = state.resendAt, codeExpiresAt = state.codeExpiresAt, ...sent}: CodeSent) {
      Object.assign(state, sent, {resendAt, codeExpiresAt});
    },
    hearOfDelivery(status: DeliveryStatus | null, expiresAt: number | null) {
      if (status !== null) state.deliveryStatus = status;
      if (expiresAt !== null) state.codeExpiresAt = Math.min(state.codeExpiresAt, expiresAt); // it only gets younger
    },
    /** The code is of no use any more; a new one can go to the same address at once. */
    loseCode() {
      held.flowToken = null;
      Object.assign(state, {flowExpiresAt: 0, codeExpiresAt: 0, resendAt: 0});
    },

    // ---------- the ways in ----------

    beginWithPhone(phone: string) {
      held.flowToken = null;
      Object.assign(state, {phone, phoneHint: phone, purpose: 'registration'} satisfies Partial<FlowMemory>);
    },
    beginWithEmail(email: string) {
      held.signInEmail = email;
      Object.assign(state, {purpose: 'email_signin', emailHint: ''} satisfies Partial<FlowMemory>);
    },
    beginWithGoogle() {
      Object.assign(state, {step: 'google_redirect', googleProfile: null} satisfies Partial<FlowMemory>);
    },
    keepCompletion(token: string | null) {
      held.waitingCompletion = token;
    },
    keepPhone(phone: string) {
      Object.assign(state, {phone, phoneHint: phone});
    },
    /** A guest needs nothing of what was begun. */
    leaveFlow() {
      held.flowToken = null;
      held.waitingCompletion = null;
      Object.assign(state, {googleProfile: null, signInMethods: null});
    },
    /** A step of the client's own, outside the server's flow. */
    open(step: FlowStep) {
      held.flowToken = null;
      held.signInEmail = null;
      Object.assign(state, {step, error: ''});
    },
    /** The phone number and the configuration stay. */
    startOver(step: FlowStep = 'phone') {
      Object.assign(held, {flowToken: null, signInEmail: null, waitingCompletion: null} satisfies Held);
      Object.assign(state, firstStep(), {busy: false, step});
    },

    // ---------- the configuration ----------

    beginConfig() {
      state.configLoading = true;
    },
    endConfig() {
      state.configLoading = false;
    },
    keepConfig(config: PassengerAuthConfig | null) {
      state.config = config;
    },
    /** Registration has closed under a newcomer, who can still ride as a guest. */
    registerAsGuest() {
      Object.assign(state, {step: 'guest', error: ''} satisfies Partial<FlowMemory>);
    },
  };
}
