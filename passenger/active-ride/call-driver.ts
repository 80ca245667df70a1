import {page} from '../../shared/page-scope.ts';
import type {Id, RideRecord} from '../../shared/records.ts';
import {toast} from '../page/library.ts';
import {isDriverBound} from '../page/ride-record.ts';
import {activeText, activeVisible} from './live-text.ts';

/* Calling the driver: through the native shell's dialer where there is one, else by a link that the phone takes over. */

const DIALER_LIMIT = 6000; // ms; a dialer that has not opened by then will not

/** Each in the details sheet and in the finder. */
const FEEDBACK = ['active-contact-feedback', 'find-vehicle-call-feedback'];
const FALLBACKS = ['active-call-fallback', 'find-vehicle-call-fallback'];

const OVER = 'Пътуването вече не е активно.';
const NOT_OPENED = 'Телефонът не се отвори. Опитай отново.';

/** The one assignment, in the one session, for which a call may go out. */
interface DriverContact {
  rideId: Id;
  driverId: Id | undefined;
  assignedAt: string | null | undefined;
  session: string | null;
  /** In international form, or null. */
  phone: string | null;
}

let activeDriverContact: DriverContact | null = null;
let activeDialRequest: {id: string; contact: DriverContact; timer: ReturnType<typeof setTimeout>} | null = null;
let requests = 0;

/** Takes the driver of the ride that is shown; whatever was under way with another one is over. */
export function setActiveContact({id, driver, times}: RideRecord): void {
  const phone = driver?.phone ?? '';
  const contact = {
    rideId: id,
    driverId: driver?.id,
    assignedAt: times?.assigned_at,
    session: page.api?.sessionIdentity ?? null,
    phone: /^\+[1-9]\d{8,14}$/.test(phone) ? phone : null,
  };
  const same = sameActiveContact(activeDriverContact, contact);
  if (!same) forgetActiveContact();
  activeDriverContact = contact;
}

export function forgetActiveContact(): void {
  activeDriverContact = null;
  retireActiveDial();
  activeContactFeedback();
}

export function sameActiveContact(one: DriverContact | null, other: DriverContact | null): boolean {
  if (!one || !other) return false;
  return (
    one.rideId === other.rideId &&
    one.driverId === other.driverId &&
    one.assignedAt === other.assignedAt &&
    one.session === other.session &&
    one.phone === other.phone
  );
}

export function currentActiveContact(contact: DriverContact | null): contact is DriverContact {
  const ride = page.currentRide;
  const session = page.api?.sessionIdentity;
  return (
    contact !== null &&
    isDriverBound(ride) &&
    ride?.id === contact.rideId &&
    ride.driver?.id === contact.driverId &&
    ride.times?.assigned_at === contact.assignedAt &&
    Boolean(session) &&
    session === contact.session
  );
}

/** Still the driver whom the passenger meant. */
const stands = (contact: DriverContact) =>
  currentActiveContact(activeDriverContact) && sameActiveContact(activeDriverContact, contact);

/** Answers whether a dialer was asked to open. */
export function callActiveDriver(rideId: Id): boolean {
  const contact = activeDriverContact;
  if (contact?.rideId !== rideId || !currentActiveContact(contact)) {
    activeContactFeedback(OVER, 'error');
    return false;
  }
  retireActiveDial();
  activeContactFeedback();
  const {phone} = contact;
  if (!phone) {
    activeContactFeedback('Няма телефон за този шофьор. Използвай чата.');
    return false;
  }
  try {
    const dialer = page.OstrelNativeDial;
    if (!dialer?.openDialer) {
      location.assign(`tel:${phone}`);
      return true;
    }
    const id = `passenger-call-${++requests}`;
    if (dialer.openDialer(phone, id) === true) {
      activeDialRequest = {id, contact, timer: setTimeout(() => dialFailed(id), DIALER_LIMIT)};
      return true;
    }
  } catch {
    // told below, like a refusal
  }
  activeContactFeedback(NOT_OPENED, 'error', true);
  return false;
}

export function retireActiveDial(): void {
  clearTimeout(activeDialRequest?.timer);
  activeDialRequest = null;
}

function dialFailed(id: string): void {
  if (activeDialRequest?.id !== id) return;
  const {contact} = activeDialRequest;
  retireActiveDial();
  if (stands(contact)) activeContactFeedback(NOT_OPENED, 'error', true);
}

/** The shell's word on the request; nothing is said of a dialer that opened. */
export function nativeDialAnswered({detail}: CustomEvent<{request_id?: string; status?: string} | null>): void {
  const {request_id: id, status} = detail ?? {};
  if (!id || id !== activeDialRequest?.id) return;
  if (status === 'opened') retireActiveDial();
  else if (status === 'error') dialFailed(id);
}

/** Says how a call went, with a plain link to the number when the dialer did not open. */
export function activeContactFeedback(message = '', kind: '' | 'error' = '', fallback = false): void {
  for (const id of FEEDBACK) {
    const line = document.getElementById(id);
    if (!line) continue;
    activeVisible(line, message !== '');
    activeText(line, message, 'swap', {instant: true});
  }
  const contact = activeDriverContact;
  const phone = fallback && currentActiveContact(contact) ? contact.phone : null;
  for (const link of FALLBACKS.map(id => document.getElementById(id))) {
    if (!(link instanceof HTMLAnchorElement)) continue;
    activeVisible(link, phone !== null);
    if (phone) link.href = `tel:${phone}`;
    else if (link.hasAttribute('href')) link.removeAttribute('href');
    link.onclick = event => {
      if (contact && stands(contact)) return;
      event.preventDefault();
      activeContactFeedback(OVER, 'error');
    };
  }
  if (message) toast(message, kind);
}
