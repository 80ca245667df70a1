import {publish} from '../page-scope.ts';

const SERVED = /^\/(?:passenger\/|driver\/)?(?:index\.html?)?$/;
const MARKER = 'ostrelTaxiBack';

/** The control on each screen that undoes a step; Back is a click on it. */
const BACK_CONTROLS: Record<string, string> = {
  's-login': 'identity-back',
  's-dest': 'btn-dest-back',
  's-pin': 'btn-pin-back',
  's-options': 'btn-opt-back',
  's-menu': 'btn-menu-back',
  's-wallet': 'btn-wallet-back',
  's-history': 'btn-history-back',
  's-profile': 'btn-profile-back',
  's-rate': 'btn-skip-rating',
};

/** What leads away once there is nothing left to skip: a rated trip is left by its “done”. */
const DONE_CONTROLS: Record<string, string> = {
  's-rate': 'btn-send-rating',
};

/** What closes that which lies over a screen for a while: the arrival window, the guide of the sign-in. */
const COVER_CONTROLS: Record<string, string> = {
  's-active': 'boarding-map',
  's-login': 'welcome-guide-signin',
};

type Step = () => void;

/**
 * Lets the system's Back undo the passenger's current step. The Android shell calls `OstrelAppBack`; a browser gets
 * one extra history entry, on which the page rests.
 */
export function installAppBack(view: Window, root: Document): void {
  const path = view?.location?.pathname;
  if (!root || path === undefined || !SERVED.test(path)) return;

  const stepBack = () => {
    const step = lastStep(root);
    step?.();
    return step !== null;
  };
  publish({OstrelAppBack: stepBack});
  if (!view.navigator.userAgent.includes('OstrelTaxi/') && typeof view.history?.pushState === 'function') {
    catchBrowserBack(view, root, path, stepBack);
  }
}

/**
 * Each Back lands on the page's own entry, from where the page returns to the extra one. A new one in its place would
 * not hold: browsers pass over entries that were made without a tap, and the next Back would leave the page.
 */
function catchBrowserBack(view: Window, root: Document, path: string, stepBack: () => boolean): void {
  const {history} = view;
  const marked = (state: unknown) => (state as Record<string, unknown> | null)?.[MARKER] === path;
  let armed = marked(history.state);
  /** A Back whose step is undone once the page has returned: whoever sees that it worked can go back again. */
  let owed = false;

  function settle() {
    if (!owed) return;
    owed = false;
    stepBack();
  }

  function arm() {
    try {
      history.pushState({...history.state, [MARKER]: path}, '');
      armed = true;
    } catch {
      // then the browser's Back leaves the page; the controls on the screen still work
    }
  }

  root.addEventListener(
    'click',
    ({isTrusted, target}) => {
      if (!isTrusted) return;
      if (owed) settle();
      else if (!armed && !(target instanceof Element && target.closest('a[href]'))) arm();
    },
    {capture: true},
  );

  view.addEventListener('pagehide', () => {
    owed = false; // another Back came first; the browser may show this page again as it was
  });

  view.addEventListener('popstate', ({state}) => {
    const left = armed;
    armed = marked(state);
    if (armed) {
      settle();
    } else if (left) {
      owed = lastStep(root) !== null;
      if (owed) history.forward();
      else history.back();
    }
  });
}

/** How the passenger's last step is undone, or null when there is none. */
function lastStep(root: Document): Step | null {
  const press = (control: HTMLElement | null | undefined): Step | null =>
    control && usable(control) ? () => control.click() : null;

  const dialog = openDialog(root);
  if (dialog) {
    const own = [...dialog.querySelectorAll<HTMLElement>('.guide-back, #history-return, #support-back')].find(usable);
    return press(own) ?? (() => leaveDialog(dialog, root));
  }

  const screen = root.querySelector('.screen.visible');
  if (screen) {
    const by = (controls: Record<string, string>) => press(root.getElementById(controls[screen.id] ?? ''));
    const step = by(COVER_CONTROLS) ?? by(BACK_CONTROLS) ?? by(DONE_CONTROLS);
    if (step || BACK_CONTROLS[screen.id]) return step;
  } else {
    const register = press(root.getElementById('register-back'));
    if (register) return register;
  }

  const panel = root.getElementById('operation-panel');
  return panel?.dataset['sheetState'] === 'expanded' ? press(root.getElementById('driver-sheet-grip')) : null;
}

function usable(control: HTMLElement | null): control is HTMLElement {
  return control !== null && !control.hidden && !control.matches(':disabled') && control.getClientRects().length > 0;
}

function openDialog(root: Document): HTMLDialogElement | undefined {
  const focused = root.activeElement?.closest<HTMLDialogElement>('dialog[open]');
  return focused ?? [...root.querySelectorAll<HTMLDialogElement>('dialog[open]')].at(-1);
}

/** A dialog that has to stay open cancels the event; the Back is spent on it all the same. */
function leaveDialog(dialog: HTMLDialogElement, root: Document): void {
  const returnTo = dialog.dataset['returnAccount'];
  if (!dialog.dispatchEvent(new Event('cancel', {cancelable: true}))) return;
  dialog.close();

  const toggle = root.getElementById('account-toggle');
  if (!returnTo || !usable(toggle)) return;
  toggle.click();
  root.getElementById(returnTo)?.focus();
}

declare global {
  interface PageNames {
    OstrelAppBack: () => boolean;
  }
}
