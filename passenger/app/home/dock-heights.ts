import {element, isVisible} from '../../page/library.ts';
import {fitQuoteRoute} from '../booking/quote-map.ts';
import {keepFocus} from '../map-host.ts';
import {booking, shell} from '../state.ts';

/** The sheets of the booking screens, and the variables that tell the styles how high each one stands. */
const DOCKS = {
  '#passenger-booking-dock': '--home-dock-height',
  '#s-dest .destination-sheet': '--destination-dock-height',
  '#pin-sheet': '--pin-dock-height',
  '#options-sheet': '--quote-dock-height',
  '#s-searching .searching-sheet': '--searching-dock-height',
};

export function bindDockHeights(): void {
  if (!('ResizeObserver' in window)) return;
  for (const [selector, variable] of Object.entries(DOCKS)) {
    const sheet = document.querySelector<HTMLElement>(selector);
    if (sheet) followDock(sheet, variable);
  }
  new ResizeObserver(() => requestAnimationFrame(keepFocus)).observe(element('mobility-map-root'));
  watchMapFoot();
}

/** The map's buttons leave the window where a tall sheet has no room for them; nobody may come to them by keys then. */
function watchMapFoot(): void {
  if (!('IntersectionObserver' in window)) return;
  new IntersectionObserver(reports => {
    document.body.dataset['mapFoot'] = reports.at(-1)?.isIntersecting ? 'seen' : 'hidden';
  }).observe(element('map-foot'));
}

function followDock(sheet: HTMLElement, variable: string): void {
  let written = '';
  let viewport: number | null = null;
  let landing: number | null = null;

  function write(height: number) {
    const value = `${Math.ceil(height)}px`;
    const {style} = document.body;
    if (!(height > 0) || (value === written && style.getPropertyValue(variable) === value)) return;
    written = value;
    style.setProperty(variable, value);
  }

  new ResizeObserver(([entry]) => {
    // while the sheet is dragged it is moved by translation and its box is not where it looks
    if (!entry || (sheet.dataset['sheetResizing'] && sheet.style.translate)) return;
    const height = entry.borderBoxSize[0]?.blockSize ?? sheet.offsetHeight;
    write(height);
    if (sheet.id === 'options-sheet' && height > 0) refitQuote();
  }).observe(sheet);

  sheet.addEventListener('sheetmotion', event => {
    if (!(event instanceof CustomEvent)) return;
    if (event.detail.phase === 'drag') viewport = window.innerHeight;
    if (event.detail.phase === 'land') landing = event.detail.toTop;
  });
  sheet.addEventListener('sheetresizeend', () => {
    if (viewport !== null && landing !== null) write(viewport - landing);
    viewport = null;
    landing = null;
  });
}

function refitQuote(): void {
  if (!shell.passengerMap || !booking.estimate || !isVisible('s-options')) return;
  shell.passengerMap.resize();
  fitQuoteRoute(shell.passengerMap, 0);
}
