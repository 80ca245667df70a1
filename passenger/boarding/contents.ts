/*
 * Puts a boarding view into the page as words, visibility and a small route drawing. A paint gets
 * its words from `windowWords` and passes most of them through `write`, which compares with the
 * element itself; the route's label and geometry are compared with what the last paint kept.
 * Outside `boarding` only heading and copy are renewed.
 */
import {page} from '../../shared/page-scope.ts';
import {says} from '../../shared/shown-text.ts';
import {element} from '../page/library.ts';
import type {BoardingView} from './controller.ts';
import {routePreview} from './route-preview.ts';
import {windowWords} from './words.ts';

/**
 * `hidden` is the opposite of `shown`, so the two being equal means the element is in the wrong
 * state.
 */
function show(id: string, shown: boolean): void {
  const target = element(id);
  if (target.hidden === shown) target.hidden = !shown;
}

/** Writes what the window says, and only where it differs: records come often, and some of it is read out. */
export function createContents() {
  /** The geometry that is drawn. */
  let drawn: {route: unknown} | null = null;
  /** What the way to the route was last called. */
  let named = '';

  // `line` is the element that disappears along with an empty text, by default the one written to;
  // a falsy `line` leaves visibility alone.
  function write(id: string, text: string, line = id): void {
    const target = element(id);
    if (!says(target, text)) target.textContent = text;
    if (line) show(line, text !== '');
  }

  return {
    paint({phase, ride}: BoardingView): void {
      if (!ride) return;
      const words = windowWords({phase, ride});
      write('boarding-heading', words.heading);
      write('boarding-copy', words.copy, '');
      if (phase !== 'boarding') return; // the rest goes as it stands

      write('boarding-identity-label', words.identityLabel);
      write('boarding-vehicle-number', words.number);
      write('boarding-plate', words.registration, 'boarding-registration-detail');
      write('boarding-vehicle-model', words.model);
      write('boarding-pin-digits', words.pin, 'boarding-pin');

      element('boarding-service-status').toggleAttribute('data-quiet', words.freeWaiting === '');
      write('boarding-door-note', words.freeWaiting);

      write('boarding-route-pickup', words.from);
      write('boarding-route-destination', words.destination, 'boarding-route');
      if (words.toRoute !== named) {
        named = words.toRoute;
        element('boarding-route').setAttribute('aria-label', named);
      }
      if (words.destination) drawRoute(ride.route_geometry);

      show('boarding-find-vehicle', page.OstrelFindVehicle?.canOpen?.() === true);
    },

    // The next paint with a destination then draws again, even for the very same geometry object.
    forgetRoute(): void {
      drawn = null;
    },
  };

  function drawRoute(route: unknown): void {
    // Compared by reference: geometry changed in place is not redrawn. The wrapper object tells an
    // undefined route that was drawn from nothing drawn yet.
    if (drawn && drawn.route === route) return;
    drawn = {route};
    const preview = routePreview(route);
    element('boarding-route-line').setAttribute('d', preview?.path ?? '');
    show('boarding-route-placeholder', preview === null);
    for (const end of ['from', 'to'] as const) {
      const marker = element(`boarding-route-${end}`);
      const spot = preview?.[end];
      // These are SVG elements, which have no `hidden` property that reflects the attribute.
      marker.toggleAttribute('hidden', !spot);
      if (!spot) continue;
      marker.setAttribute('cx', String(spot[0]));
      marker.setAttribute('cy', String(spot[1]));
    }
  }
}
