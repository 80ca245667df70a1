import {page} from '../../shared/page-scope.ts';

/** Makes a change that gives the form's sheet another height, and lets its top edge travel there. */
export function travelSheet(root: HTMLElement, change: () => void): void {
  const sheet = root.querySelector<HTMLElement>('#welcome-auth');
  const motion = page.OstrelMotion;
  if (!sheet || !motion || motion.reduced() || matchMedia('(orientation: landscape) and (min-width: 480px)').matches) {
    change();
    return;
  }

  const from = sheet.getBoundingClientRect().top;
  change();
  const distance = from - sheet.getBoundingClientRect().top;
  const {duration, easing} = motion.response(distance);
  if (duration === 0) return;

  root.dataset['sheetTravels'] = '';
  const travel = sheet.animate([{translate: `0 ${distance}px`}, {translate: '0 0'}], {duration, easing});
  travel.finished.catch(() => {}).then(() => delete root.dataset['sheetTravels']);
}
