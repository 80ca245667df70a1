/*
 * Shows the passenger the current ride and lets them turn on updates about it, through the phone's
 * bridge where there is one, else through browser push. Opening paints the summary and starts
 * prepare(), which settles on a state; showState() turns that state into the text and main button,
 * and press() chooses the next step from it. Browser steps that wait carry a check from
 * operation() and stop once a newer step, closing or another session has made them void. The ride,
 * estimate and session are read from the shared news object at each use, so callers change that
 * first and report afterwards.
 */
import {inTime} from '../../shared/in-time.ts';
import type {NativeRideUpdateStatus} from '../../shared/native-ride-updates/client.ts';
import {page} from '../../shared/page-scope.ts';
import type {PushKey} from '../../shared/records.ts';
import {serviceNow} from '../../shared/service-clock.ts';
import {says} from '../../shared/shown-text.ts';
import {motion} from '../page/neighbours.ts';
import type {RideNews} from '../ride-updates/ride-updates.ts';
import {AVAILABILITY, type BrowserState, type Choice, nativeAvailability, phoneSettings} from './choice.ts';
import {paintSummary} from './summary.ts';

const ASKING = 12_000; // ms for the server
const SUBSCRIBING = 30_000; // ms for the browser maker's push service, which some networks block

/** What the browser's enrolment needs, found before the tap: the permission must be asked in the tap's own task. */
interface Prepared {
  registration: ServiceWorkerRegistration;
  key: string;
}

export type UpdatesDialog = ReturnType<typeof createUpdatesDialog>;

/** The ride at a glance, and the choice to be told of it while the page is not in front. */
export function createUpdatesDialog(dialog: HTMLDialogElement, news: RideNews) {
  const part = <E extends HTMLElement>(name: string) => dialog.querySelector<E>(`#ride-updates-${name}`);
  const mainButton = part<HTMLButtonElement>('enable');
  const closeButton = part('close');
  const feedback = part('feedback');

  // Holds words of two vocabularies, the browser's and the phone's; choiceNow() decides by
  // onPhone() which table reads it.
  let state: BrowserState | NativeRideUpdateStatus = 'checking';
  let shown = false;
  // True when opened from the settings entry, which needs no ride.
  let settings = false;
  /** The main button was left while it worked, because a disabled one cannot keep the focus. */
  let pressed = false;
  let trigger: HTMLElement | null = null;
  /** Raised by every step that makes older ones void. */
  let generation = 0;
  let prepared: Prepared | null = null;
  /** What the server confirmed last; it counts for that session and that subscription only. */
  let confirmed = {identity: '', endpoint: ''};
  let expiry: ReturnType<typeof setTimeout> | undefined;

  const onPhone = () => news.native?.supported() === true;
  const bridge = () => page.OstrelNativeRideUpdates;
  const opensSettings = () => typeof bridge()?.openSettings === 'function';
  const asksPermission = () => typeof bridge()?.requestPermission === 'function';

  // Without a bridge the text 'null' is parsed, and Object(null) gives an empty object, so the
  // result is undefined, just as for broken JSON.
  function permissionOnPhone(): string | undefined {
    try {
      return Object(JSON.parse(bridge()?.capability() ?? 'null')).notification_permission;
    } catch {
      return undefined;
    }
  }

  // What is seen

  function rideChanged(): void {
    // Clearing first keeps at most one timer, however many callers repaint. The number from
    // paintSummary() becomes the delay until the next repaint; null sets no timer.
    clearTimeout(expiry);
    if (!shown || !news.ride) return;
    const offline = onPhone() && news.native?.snapshot().status === 'offline';
    const ages = paintSummary(dialog, news.ride, {eta: news.eta, offline, now: serviceNow()});
    if (ages !== null) expiry = setTimeout(rideChanged, ages);
  }

  function showState(next: typeof state): void {
    state = next;
    paintChoice(choiceNow());
  }

  function choiceNow(): Choice {
    // The cast lets a phone status through, so a word missing from the table falls back to
    // 'unavailable'.
    if (state === 'iosInApp' || !onPhone()) return AVAILABILITY[state as BrowserState] ?? AVAILABILITY.unavailable;
    const {active = false, pending = false} = news.native?.snapshot() ?? {};
    // In the settings view the permission decides what is offered, not the state, provided that
    // the bridge can open the phone's settings.
    if (settings && opensSettings()) return phoneSettings(permissionOnPhone(), asksPermission());
    return nativeAvailability(state as NativeRideUpdateStatus, {active, pending, settings: opensSettings()});
  }

  function paintChoice({says: words, action, close, busy = false}: Choice): void {
    say(words);
    if (mainButton) {
      const focused = document.activeElement;
      if (busy && focused === mainButton) pressed = true;
      mainButton.hidden = action === null;
      mainButton.disabled = busy;
      mainButton.ariaBusy = String(busy);
      if (action !== null) write(mainButton, action);
      if (!busy && pressed) {
        pressed = false;
        // Focus on the body counts as lost and is brought back. If the passenger moved to the
        // close button meanwhile, it stays there.
        const elsewhere = focused !== null && focused !== mainButton && focused !== document.body;
        // With no action the main button is hidden and cannot take the focus, so the close button
        // gets it.
        if (shown && !elsewhere) (action ? mainButton : closeButton)?.focus();
      }
    }
    write(closeButton, close);
  }

  function say(words: string): void {
    write(feedback, words);
    if (feedback) feedback.hidden = !words;
  }

  // Opening and closing

  function open(from: HTMLElement, forSettings: boolean): void {
    if (shown || !news.session() || !(news.ride || forSettings)) return;
    generation++;
    // Must be set before rideChanged() and prepare(): the first returns at once while shown is
    // false, and the checks from operation() would fail.
    shown = true;
    settings = forSettings;
    trigger = from;
    dialog.dataset['settings'] = String(settings);
    rideChanged();
    void prepare();
    motion()?.prepareDialog?.(dialog);
    // A dialog reopened during its leaving animation is still open and needs no second
    // showModal().
    if (!dialog.open) dialog.showModal();
    dialog.scrollTop = 0; // the focus is at the foot; the ride comes first
    motion()?.cover?.('ride-updates', true);
    motion()?.dialog?.(dialog);
  }

  function close({instant = false} = {}): void {
    if (!shown) return;
    // Lowered before the element closes, so the 'close' event that follows finds nothing left to
    // do.
    shown = false;
    generation++;
    prepared = null;
    clearTimeout(expiry);
    const leave = motion()?.closeDialog;
    if (dialog.open && leave) leave(dialog, {instant, after: gone});
    else {
      dialog.close();
      gone();
    }
  }

  function gone(): void {
    if (shown) return; // opened again on its way out
    motion()?.cover?.('ride-updates', false);
    // After a reset the ride is already null, so the focus does not return to the ride's button;
    // the settings entry gets it back even without a ride.
    if ((news.ride || settings) && trigger && !trigger.hidden) trigger.focus({preventScroll: true});
    trigger = null;
    settings = false;
  }

  // Enrolling

  /** Whether what was begun now may still go on. */
  function operation(): () => boolean {
    // Each call voids the checks handed out before. If one prepare() holds 5 and a second takes 6,
    // the first compares 5 with 6 after its next wait and stops without painting. With no session
    // the check is false from the start.
    const session = news.session();
    const mine = ++generation;
    return () =>
      session !== null && news.session() === session && mine === generation && shown && Boolean(news.ride || settings);
  }

  /** Finds how things stand, and everything that the main button will need. */
  async function prepare(): Promise<void> {
    // Until this is filled again, a press leads back here and not to enrolment.
    prepared = null;
    const {api, native} = news;
    if ('OstrelIOSPassenger' in window) return showState('iosInApp');
    if (native?.supported()) {
      native.check();
      return showState(native.snapshot().status);
    }
    if (!isSecureContext || !offersPush()) return showState('unsupported');
    // A denied permission brings up no question any more, so the server is not asked for a key.
    if (Notification.permission === 'denied') return showState('blocked');
    const current = operation();
    if (!current() || !api) return showState('unavailable');

    showState('checking');
    try {
      const answer = await inTime(api.get<PushKey>('/api/notifications/push/key'), ASKING);
      if (!current()) return;
      const registration = await navigator.serviceWorker.getRegistration();
      if (!current()) return;
      // Push can only be subscribed to through an active service worker; without one, or without a
      // key, the passenger may try again.
      if (!answer?.key || !registration?.active || !registration.pushManager) return showState('retry');
      const subscription = await inTime(registration.pushManager.getSubscription(), ASKING);
      if (!current()) return;
      prepared = {registration, key: answer.key};
      // Only enrolBrowser() fills confirmed, and it is gone after a reload. An existing
      // subscription then shows as 'ready', and a press sends it to the server once more.
      const known = subscription?.endpoint === confirmed.endpoint && news.session() === confirmed.identity;
      showState(known && Notification.permission === 'granted' ? 'enabled' : 'ready');
    } catch (failure) {
      if (current()) showState(codeOf(failure) === 'PUSH_DISABLED' ? 'unavailable' : 'retry');
    }
  }

  function press(): void {
    if (!mainButton || mainButton.hidden || mainButton.disabled) return;
    if (onPhone()) enrolPhone();
    else if (['ready', 'failed'].includes(state) && prepared) void enrolBrowser(prepared);
    else void prepare();
  }

  function enrolPhone(): void {
    // The question is put only from the settings view; a blocked ride view leads to the phone's
    // settings instead.
    const prompts = settings && permissionOnPhone() === 'prompt' && asksPermission();
    if (opensSettings() && (settings || state === 'blocked')) {
      requestNativeControl(prompts ? 'requestPermission' : 'openSettings');
    } else if (news.native?.snapshot().active) news.native.disable();
    else void news.native?.enable();
  }

  function requestNativeControl(action: 'requestPermission' | 'openSettings'): void {
    // Only an exact true counts as done. A missing method gives undefined and ends in the same
    // message as a refusal.
    let done = false;
    try {
      done = bridge()?.[action]?.() === true;
    } catch {
      // as if it had refused
    }
    const told = action === 'openSettings' ? 'Настройките са отворени.' : 'Избери разрешение от телефона.';
    // Changes the words alone; state and button stay until the next showState() paints over them.
    say(done ? told : 'Не успяхме да отворим настройката. Опитай отново.');
  }

  /** Up to the question for the permission nothing may wait: browsers take it only in the tap's own task. */
  async function enrolBrowser({registration, key}: Prepared): Promise<void> {
    const current = operation();
    if (!current()) return;
    showState('pending');
    try {
      const granted = Notification.permission === 'granted';
      const permission = granted ? 'granted' : await Notification.requestPermission();
      if (!current()) return;
      // A question dismissed without an answer gives 'default', which returns to 'ready' so that
      // it can be asked again.
      if (permission !== 'granted') return showState(permission === 'denied' ? 'blocked' : 'ready');

      const subscription = await inTime(subscribe(registration, key), SUBSCRIBING);
      if (!current()) return;
      const stored = news.api?.post<{ok?: boolean}>('/api/notifications/push/subscribe', {subscription});
      // Without an api there is no promise to wait for; Promise.resolve() makes one of undefined,
      // and the missing ok below leads to 'failed'.
      const answer = await inTime(Promise.resolve(stored), ASKING);
      if (!current()) return;
      if (answer?.ok !== true) return showState('failed');
      // Written only after the server's ok and a passed check, so the session here is the one that
      // began the enrolment.
      confirmed = {identity: news.session() ?? '', endpoint: subscription.endpoint};
      showState('enabled');
    } catch (failure) {
      if (!current()) return;
      const conflict = Object(failure).status === 409;
      showState(codeOf(failure) === 'PUSH_DISABLED' ? 'unavailable' : conflict ? 'conflict' : 'failed');
    }
  }

  mainButton?.addEventListener('click', press);
  closeButton?.addEventListener('click', () => close());
  // Escape would close the element at once; prevented, it takes the same way out as the button,
  // with the animation.
  dialog.addEventListener('cancel', event => {
    event.preventDefault();
    close();
  });

  // This event arrives later than the closing itself. If the dialog has been opened again by then,
  // the check on open keeps the new showing alive.
  dialog.addEventListener('close', () => {
    if (!dialog.open) close({instant: true}); // by somebody else, with all dialogs
  });

  return {
    open,
    close,
    rideChanged,
    /** The phone's service is in another state. */
    nativeChanged(status: NativeRideUpdateStatus): void {
      // The state is kept even while the dialog is closed. The summary follows because its offline
      // mark depends on the phone's status.
      showState(status);
      rideChanged();
    },
    prepareAgain(): void {
      if (shown) void prepare();
    },
    /** The phone has answered, perhaps in its own settings. */
    phoneAnswered(): void {
      if (shown && settings) void prepare();
    },
    /** The passenger is back on the page; answers whether that was taken care of. */
    returned(): boolean {
      // Coming back during 'pending' must not start prepare(), which would raise the generation
      // and void the enrolment under way. On false the caller only syncs the phone's client.
      if (!shown || state === 'pending') return false;
      void prepare();
      return true;
    },
  };
}

const offersPush = () => 'serviceWorker' in navigator && 'PushManager' in window && 'Notification' in window;

async function subscribe(registration: ServiceWorkerRegistration, key: string): Promise<PushSubscription> {
  const known = await registration.pushManager.getSubscription();
  if (known) return known;
  const applicationServerKey = page.urlBase64ToUint8Array?.(key) ?? null;
  // Chromium browsers refuse a subscription that does not promise a visible notification for each
  // push.
  return registration.pushManager.subscribe({userVisibleOnly: true, applicationServerKey});
}

/**
 * Object() turns null or undefined into an empty object, so a rejection without a value gives an
 * undefined code instead of throwing again.
 */
const codeOf = (failure: unknown): unknown => Object(failure).code;

/**
 * A null element is passed over, so markup may lack a part.
 */
function write(element: Element | null, text: string): void {
  if (element && !says(element, text)) element.textContent = text;
}
