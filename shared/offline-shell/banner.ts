const TEXTS = {
  bg: ['Няма връзка с централата. За поръчките е нужна връзка.', 'Опитай отново'],
  en: ['You’re offline. Trips need a connection.', 'Try again'],
} as const;

const GAP = 4; // px below the notice

/** The notice of a lost connection, made anew for each time without one. */
export function createBanner(retry: () => void) {
  let banner: HTMLElement | null = null;
  let busy = false;
  // What stands at the top of the page moves down by as much as the notice takes there.
  const room = new ResizeObserver(() => {
    const floats = banner?.parentElement === document.body;
    document.body.style.setProperty('--offline-notice', `${floats ? (banner?.offsetHeight ?? 0) + GAP : 0}px`);
  });

  /** In the sign-in form it stands among the form's own notes; everywhere else it floats above the page. */
  function place(): void {
    const slot = document.querySelector('#s-login.visible[data-welcome-mode="auth"] [data-offline-status-slot]');
    const parent = slot ?? document.body;
    if (!banner || banner.parentElement === parent) return;
    parent.append(banner);
    room.disconnect(); // looking anew reports the size also where it is the same as before
    room.observe(banner);
  }

  function make(): HTMLElement {
    const [text, again] = TEXTS[document.documentElement.lang === 'en' ? 'en' : 'bg'];
    const made = document.createElement('aside');
    made.id = 'offline-shell-status';
    made.setAttribute('role', 'status');
    const words = document.createElement('span');
    words.textContent = text;
    const button = document.createElement('button');
    button.type = 'button';
    button.className = 'link';
    button.textContent = again;
    button.addEventListener('click', retry);
    made.append(words, button);
    return made;
  }

  function setBusy(now: boolean): void {
    busy = now;
    const button = banner?.querySelector('button');
    if (button) button.disabled = busy;
  }

  return {
    place,
    setBusy,
    show() {
      banner ??= make();
      place();
      setBusy(busy);
    },
    drop() {
      room.disconnect();
      document.body.style.removeProperty('--offline-notice');
      banner?.remove();
      banner = null;
    },
  };
}
