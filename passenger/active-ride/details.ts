import {page} from '../../shared/page-scope.ts';
import {element} from '../page/library.ts';
import {updateActiveSceneCoverage} from './ride-map.ts';
import {active, reveal} from './state.ts';

/* The sheet with everything about the ride that the panel has no room for. */

const sheet = () => element<HTMLDialogElement>('active-detail-sheet');

/** Raised by every opening and closing, so that the end of an overtaken exit changes nothing. */
let generation = 0;
/** The sheet is on its way out. */
let closing = false;

function openActiveDetails(): void {
  generation++;
  closing = false;
  const dialog = sheet();
  page.PassengerJourneyMotion?.prepareDialog?.(dialog);
  if (!dialog.open) dialog.showModal();
  cover(true);
}

/** Help is at the foot of the sheet. */
function openActiveHelp(): void {
  openActiveDetails();
  reveal(element('active-contact-support').parentElement ?? sheet());
}

export function closeActiveDetails({animate = true} = {}): void {
  const mine = ++generation;
  const dialog = sheet();
  closing = true;
  const finish = () => {
    if (mine !== generation) return;
    closing = false;
    if (dialog.open) dialog.close();
    cover(false);
  };
  const close = page.PassengerJourneyMotion?.closeDialog;
  if (dialog.open && close) close(dialog, {instant: !animate || document.hidden, after: finish});
  else finish();
}

/** Ends an exit under way. */
export function settleActiveDetails(): void {
  if (closing) closeActiveDetails({animate: false});
}

function cover(covered: boolean): void {
  page.PassengerJourneyMotion?.cover?.('active-details', covered);
  if (active.activeDetailsCovered === covered) return;
  active.activeDetailsCovered = covered;
  updateActiveSceneCoverage();
}

const OPENERS = ['active-menu', 'active-details', 'active-destination-link', 'active-profile'];

/** They lead elsewhere, so the sheet is out of the way before they act. */
const LEAVING = ['active-account', 'btn-chat', 'btn-share-ride', 'btn-cancel-active', 'active-edit-trip-detail'];

export function bindActiveDetails(): void {
  const dialog = sheet();
  const away = () => closeActiveDetails({animate: false});
  for (const id of OPENERS) element(id).addEventListener('click', openActiveDetails);
  element('active-support').addEventListener('click', openActiveHelp);
  element('active-detail-close').addEventListener('click', () => closeActiveDetails());
  for (const id of LEAVING) element(id).addEventListener('click', away, {capture: true});
  element('active-account').addEventListener('click', () => element('btn-menu').click());
  element('active-overview').addEventListener('click', () => {
    away();
    active.activeScene?.overview();
  });

  dialog.addEventListener('cancel', event => {
    event.preventDefault();
    closeActiveDetails();
  });
  dialog.addEventListener('click', ({target, clientX: x, clientY: y}) => {
    const box = dialog.getBoundingClientRect();
    const outside = x < box.left || x > box.right || y < box.top || y > box.bottom;
    if (target === dialog && outside) closeActiveDetails();
  });
  dialog.addEventListener('close', () => {
    if (dialog.open) return; // opened again in the same task
    generation++;
    closing = false;
    cover(false);
  });
}
