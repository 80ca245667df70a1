import {importModule} from '../../../shared/import-module.ts';
import {esc, icon} from '../../../shared/lib/page.ts';
import {page} from '../../../shared/page-scope.ts';
import type {Estimate} from '../../../shared/records.ts';
import type {DropoffSuggestion} from '../../dropoff-access/dropoff-access.ts';
import {element, isVisible, toast} from '../../page/library.ts';
import {go} from '../screen-table.ts';
import {booking} from '../state.ts';
import {mayEdit} from './edit-lock.ts';
import {passengerOrderLimit} from './quote-rules.ts';

/*
 * A few places have an entrance that no car reaches, but a taxi rank that the route passes on its way. The passenger may
 * get out there; the destination is then the rank, until its own quote shows that the route does not lead there.
 */

let dropoffAccessLoad: Promise<unknown> | null = null;

function activeDropoffAlternative() {
  const chosen = booking.dropoffAlternative;
  return chosen && chosen.target === booking.dropoff ? chosen : null;
}

export function paintDropoffRoadChoice(): void {
  const holder = element('dropoff-road-choice');
  const chosen = activeDropoffAlternative();
  const suggestion = chosen ? null : suggestDropoff();
  holder.hidden = !chosen && !suggestion;
  holder.replaceChildren();
  if (chosen) holder.append(undoButton());
  if (suggestion) holder.append(suggestionButton(suggestion));
}

function suggestDropoff(): DropoffSuggestion | null {
  const {dropoff, estimate, stops} = booking;
  const known = dropoff?.provenance?.source_url && dropoff !== booking.rejectedDropoff;
  if (!known || estimate?.approximate !== false || passengerOrderLimit(estimate)) return null;

  const rules = page.OstrelDropoffAccess;
  if (!rules) loadRules();
  return rules?.suggest(estimate, dropoff, stops.at(-1) ?? null) ?? null;
}

/** Once for the page: without them the destination simply stays what it is. */
function loadRules(): void {
  if (dropoffAccessLoad) return;
  dropoffAccessLoad = importModule('/dropoff-access.js').then(
    () => {
      if (isVisible('s-options')) paintDropoffRoadChoice();
    },
    () => undefined,
  );
}

function undoButton(): HTMLButtonElement {
  const painted = booking.dropoffAlternative;
  return button('btn btn-quiet', 'Върни първоначалната дестинация', () => {
    if (!mayEdit() || !painted || activeDropoffAlternative() !== painted) return;
    booking.dropoff = painted.original;
    booking.dropoffAlternative = null;
    void go.options();
  });
}

function suggestionButton({target, title, walking}: DropoffSuggestion): HTMLButtonElement {
  const {dropoff: original, estimate} = booking;
  const markup = `${icon('map-pin')}<span><b>${esc(title)}</b><small>${esc(walking)}</small></span>${icon('chevron-right')}`;
  return button('row', markup, () => {
    if (!mayEdit() || !original || booking.dropoff !== original || booking.estimate !== estimate) return;
    booking.dropoffAlternative = {original, target};
    booking.dropoff = target;
    void go.options();
  });
}

function button(className: string, markup: string, press: () => void): HTMLButtonElement {
  const made = document.createElement('button');
  made.type = 'button';
  made.className = className;
  made.dataset['haptic'] = '';
  made.innerHTML = markup;
  made.addEventListener('click', press);
  return made;
}

/** False when the quote does not lead to the rank after all: the first destination is back and asked for anew. */
export function confirmDropoffAccess(quote: Estimate): boolean {
  const chosen = activeDropoffAlternative();
  if (!chosen || page.OstrelDropoffAccess?.reaches(quote, chosen.target)) return true;
  booking.dropoff = chosen.original;
  booking.rejectedDropoff = chosen.original;
  booking.dropoffAlternative = null;
  toast('Маршрутът до стоянката е недостъпен. Върнахме първоначалната дестинация.');
  void go.options();
  return false;
}
