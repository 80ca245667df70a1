/*
 * Writes home's pickup card from booking.pickup, or, without one, a hint that depends on whether
 * the initial search is running.
 */
import {element} from '../../page/library.ts';
import {bookingPlace} from '../formats.ts';
import {booking} from '../state.ts';
export function renderHomePickup(): void {
  const caption = element('home-pickup-caption');
  const label = element('home-pickup-label');
  caption.hidden = !booking.pickup;
  if (!booking.pickup) {
    const searching = booking.pickupLocationOperation?.initial;
    label.textContent = searching ? 'Търсим местоположението ти…' : 'Избери място на вземане';
    return;
  }
  const address = bookingPlace(booking.pickup, 'Избрано място за вземане');
  // An address "Близо до X" gives near = X under its own caption; one without such a start leaves
  // near undefined and is shown whole.
  const [, near] = /^(?:Близо|Точка) до (.+)$/.exec(address) ?? [];
  caption.textContent = near ? 'Вземане близо до' : 'Вземане от';
  label.textContent = near ?? address;
}
