import {metresApart} from '../../../shared/ground.ts';
import {soon} from '../../../shared/in-time.ts';
import type {BookingPoint, LatLng, ReverseAnswer} from '../../../shared/records.ts';
import {addressFrom} from '../answers.ts';
import {ask} from '../ask.ts';
import {bookingPlace, MY_LOCATION_LABEL} from '../formats.ts';
import {pickupAddressAtFix} from '../home/pickup-label.ts';
import type {GpsObservation, PinTarget} from '../state.ts';

const REST = 350; // ms without a movement before the place is looked up
const LOOKUP_LIMIT = 8000; // ms

/** A place that the server has put into the service area. */
export interface ValidatedPoint extends LatLng {
  address: string;
  name?: string;
}

export interface PinSubject {
  target: PinTarget;
  /** A home or work address is being set. */
  saving: boolean;
  start: LatLng;
  /** What is being moved; its own label stays for as long as the pin stands on it. */
  edited: BookingPoint | null;
  gpsFix: GpsObservation | null;
  /** The place whose drop-off is to be found: a car can stop near it and never on it. */
  landmark: BookingPoint | null;
}

export interface Report {
  text: string;
  point: ValidatedPoint | null;
}

interface PinPlaceOptions {
  /** The point under the pin once the map stands as it should; null while there is none. */
  settle(stale: () => boolean): Promise<LatLng | null>;
  getPoint(): LatLng | null;
  lookupStreet(fix: GpsObservation, signal: AbortSignal): Promise<string | null | undefined>;
  report(known: Report): void;
}

const UNNAMED: Record<PinTarget, string> = {
  pickup: 'Избрано място за вземане',
  dropoff: 'Избрана дестинация',
  stop: 'Избрана междинна спирка',
};

export function samePinPoint(a: LatLng | null | undefined, b: LatLng | null | undefined): boolean {
  const close = (one: number, other: number) => Math.abs(one - other) <= 1e-7;
  return Boolean(a && b && close(a.lat, b.lat) && close(a.lng, b.lng));
}

/** Asks the server what stands where the pin has come to rest, and whether a taxi may go there. */
export function createPinPlace(subject: PinSubject, {settle, getPoint, lookupStreet, report}: PinPlaceOptions) {
  const {target, saving, edited, gpsFix, landmark} = subject;
  let lookup = new AbortController();
  let resting: ReturnType<typeof setTimeout> | undefined;

  function stop(): void {
    clearTimeout(resting);
    lookup.abort();
  }

  /** What was known of the last point doesn't hold for the next one. */
  function leave(): void {
    stop();
    lookup = new AbortController();
    report({text: 'Проверяваме адреса…', point: null});
  }

  function check(): void {
    leave();
    const {signal} = lookup;
    resting = setTimeout(() => void look(signal), REST);
  }

  async function look(signal: AbortSignal): Promise<void> {
    const point = await settle(() => signal.aborted);
    if (!point) return;

    const answer = await addressAt(point, signal);
    if (signal.aborted || !samePinPoint(point, getPoint())) return;
    if (answer?.in_service_area !== true) {
      const text = answer ? 'Адресът е извън зоната на обслужване.' : 'Премести маркера и опитай пак.';
      report({text, point: null});
      return;
    }
    if (landmark && metresApart(point, landmark) < 1) {
      report({text: 'Премести маркера от обекта до мястото за спиране.', point: null});
      return;
    }

    const onEdited = samePinPoint(point, edited);
    const found = describe(point, labelAt(answer.address ?? '', onEdited));
    report(found);
    if (onEdited && gpsFix) void refineStreet(found, signal);
  }

  async function addressAt({lat, lng}: LatLng, signal: AbortSignal): Promise<ReverseAnswer | null> {
    const purpose = target === 'pickup' && !saving ? 'pickup' : 'destination';
    const query = new URLSearchParams({
      lat: String(lat),
      lng: String(lng),
      purpose,
      ...(landmark && {label: 'street'}),
    });
    return limited(signal, limit => ask('GET', `/api/geo/reverse?${query}`, {signal: limit, read: addressFrom}));
  }

  function labelAt(address: string, onEdited: boolean): string {
    if (!onEdited) return address;
    const own = landmark ? '' : bookingPlace(edited, '');
    if (own && own !== MY_LOCATION_LABEL) return own;
    return gpsFix ? pickupAddressAtFix(address, gpsFix) : address;
  }

  function describe({lat, lng}: LatLng, address: string): Report & {point: ValidatedPoint} {
    const text = bookingPlace({address}, UNNAMED[target]);
    const name = landmark?.name?.trim();
    if (!landmark) return {text, point: {lat, lng, address: address.trim() ? address : text}};
    const stop = bookingPlace({address}, 'Избрано място за слизане');
    return {
      text,
      point: {lat, lng, address: name && name !== stop ? `${name} · ${stop}` : stop, ...(name && {name})},
    };
  }

  /** Only the label gets better; the point stays as it was checked. */
  async function refineStreet({point}: {point: ValidatedPoint}, signal: AbortSignal): Promise<void> {
    const vague = point.address === MY_LOCATION_LABEL || point.address.startsWith('Точка до ');
    if (!vague || !gpsFix) return;
    const street = await limited(signal, limit => lookupStreet(gpsFix, limit));
    if (!street || signal.aborted || !samePinPoint(point, getPoint())) return;
    const address = `Близо до ${street}`;
    report({text: address, point: {...point, address}});
  }

  return {check, leave, stop};
}

/** The answer of one lookup; null when it failed, took too long or is no longer wanted. */
async function limited<Answer>(
  signal: AbortSignal,
  ask: (limit: AbortSignal) => Promise<Answer | null | undefined>,
): Promise<Answer | null> {
  const lookup = new AbortController();
  const abort = () => lookup.abort();
  signal.addEventListener('abort', abort);
  try {
    return (await soon(ask(lookup.signal), LOOKUP_LIMIT)) ?? null;
  } catch {
    return null;
  } finally {
    abort();
    signal.removeEventListener('abort', abort);
  }
}
