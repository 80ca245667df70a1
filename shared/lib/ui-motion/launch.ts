import {page} from '../../page-scope.ts';

const UNSEEN = 140; // ms after navigation; a cover that has stood for less needs no fade

/** Uncovers the page once its first screen is shown. Without one the cover stays and offers to load again. */
export function finishAppLaunch(root: Document): void {
  const cover = root.querySelector<HTMLElement>('[data-launch-screen]');
  if (!cover || cover.hidden || cover.hasAttribute('data-ready')) return;
  if (!root.querySelector(cover.dataset['launchScreen'] || ':not(*)')) return;

  cover.ariaHidden = 'true';
  if (root.hidden || matchMedia('(prefers-reduced-motion: reduce)').matches || performance.now() < UNSEEN) {
    cover.hidden = true;
    return;
  }

  const uncover = () => {
    clearTimeout(deadline);
    cover.removeEventListener('transitionend', faded);
    cover.hidden = true;
  };
  const faded = ({target, propertyName}: TransitionEvent) => {
    if (target === cover && propertyName === 'opacity') uncover();
  };
  cover.addEventListener('transitionend', faded);
  const deadline = setTimeout(uncover, (page.OstrelMotion?.ms('effect') ?? 60) + 80);
  cover.setAttribute('data-ready', '');
}
