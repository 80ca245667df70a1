import {page} from '../page-scope.ts';
import './ui-motion/contract.ts';

type ToastType = '' | 'error' | 'success';

/** Shows a short message at the top of the page. */
export function toast(message: string, type: ToastType = '', ms = 3800): void {
  const element = document.createElement('div');
  element.className = `toast ${type}`.trim();
  element.textContent = message;
  holder().append(element);
  setTimeout(() => void dismissToast(element), ms);
}

function holder(): HTMLElement {
  const present = document.getElementById('toasts');
  if (present) return present;
  const created = document.createElement('div');
  created.id = 'toasts';
  created.ariaLive = 'polite';
  document.body.append(created);
  return created;
}

/** Takes a toast away; the ones below it move up into its place. */
export async function dismissToast(element: HTMLElement): Promise<void> {
  if (!element.isConnected) return;

  const motion = page.OstrelMotion;
  const driver = document.body.classList.contains('driver-app');
  // The driver's app tones its motion down while the car moves.
  const mode = driver ? document.documentElement.dataset['driverMotion'] : 'full';
  if (!motion || motion.reduced() || document.hidden || !mode) {
    element.remove();
    return;
  }

  const calm = mode === 'moving';
  for (const entrance of element.getAnimations?.() ?? []) entrance.cancel();
  await motion.exit(element, {y: calm ? 0 : -8, ...(driver && {ms: 120})});
  if (!element.isConnected) return;

  const below = following(element);
  const distance = below[0] ? below[0].getBoundingClientRect().top - element.getBoundingClientRect().top : 0;
  element.remove();
  if (calm || motion.reduced() || distance <= 0) return;

  for (const toast of below) {
    try {
      const slide = toast.animate([{translate: `0 ${distance}px`}, {translate: '0 0'}], {
        duration: driver ? 150 : motion.ms('surface'),
        easing: motion.easing('response'),
      });
      slide.onfinish = () => slide.cancel();
    } catch {
      // it stands in its new place without the slide
    }
  }
}

function following(element: Element): Element[] {
  const siblings = [...(element.parentElement?.children ?? [])];
  return siblings.slice(siblings.indexOf(element) + 1);
}

declare global {
  interface PageNames {
    toast: typeof toast;
    dismissToast: typeof dismissToast;
  }
}
