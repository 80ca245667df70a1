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

/**
 * Lets the system's Back undo the passenger's current step. The Android shell calls `OstrelAppBack`; a browser gets
 * one extra history entry, which is put back after every step that the page could undo.
 */
export function installAppBack(view: Window, root: Document): void {
  const path = view?.location?.pathname;
  if (!root || path === undefined || !SERVED.test(path)) return;

  const back = () => stepBack(root);
  publish({OstrelAppBack: back});
  if (!view.navigator.userAgent.includes('OstrelTaxi/') && typeof view.history?.pushState === 'function') {
    catchBrowserBack(view, root, path, back);
  }
}

function catchBrowserBack(view: Window, root: Document, path: string, back: () => boolean): void {
  const {history} = view;
  const marked = (state: unknown) => (state as Record<string, unknown> | null)?.[MARKER] === path;
  let armed = marked(history.state);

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
      if (isTrusted && !armed && !(target instanceof Element && target.closest('a[href]'))) arm();
    },
    {capture: true},
  );

  view.addEventListener('popstate', ({state}) => {
    if (marked(state)) {
      armed = true;
      return;
    }
    if (!armed) return;
    armed = false;
    if (back()) arm();
    else history.back();
  });
}

/** Undoes one step and answers whether there was one. */
function stepBack(root: Document): boolean {
  const press = (control: HTMLElement | null) => {
    if (!usable(control)) return false;
    control.click();
    return true;
  };

  const dialog = openDialog(root);
  if (dialog) {
    const own = [...dialog.querySelectorAll<HTMLElement>('.guide-back, #history-return, #support-back')].find(usable);
    if (!press(own ?? null)) leaveDialog(dialog, root);
    return true;
  }

  const screen = root.querySelector('.screen.visible');
  if (screen) {
    if (press(root.getElementById(COVER_CONTROLS[screen.id] ?? ''))) return true;
    const control = BACK_CONTROLS[screen.id];
    const done = DONE_CONTROLS[screen.id] ?? '';
    if (control) return press(root.getElementById(control)) || press(root.getElementById(done));
  } else if (press(root.getElementById('register-back'))) {
    return true;
  }

  const panel = root.getElementById('operation-panel');
  return panel?.dataset['sheetState'] === 'expanded' && press(root.getElementById('driver-sheet-grip'));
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
