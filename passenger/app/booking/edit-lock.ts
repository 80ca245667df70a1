import {toast} from '../../page/library.ts';
import {booking, passengerSessionCurrent} from '../state.ts';
/** True while an order is on its way: the booking that it was made from stays as it is, and the passenger hears why. */
export function orderRunning(): boolean {
  if (booking.passengerOrderPending) toast('Поръчката се изпраща. Изчакай момент.');
  return booking.passengerOrderPending;
}

/** Whether what the passenger has just pressed may change the booking. */
export const mayEdit = (): boolean => passengerSessionCurrent() && !orderRunning();
