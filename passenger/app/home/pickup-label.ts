import {metresApart} from '../../../shared/ground.ts';
import type {BookingPoint} from '../../../shared/records.ts';
import type {MobilitySceneProxy, RendererMap} from '../../active/types.ts';
import {isBarePin} from '../../page/bare-pin.ts';
import {element, isVisible} from '../../page/library.ts';
import {addressSearch} from '../booking/search-state.ts';
import {bookingPlace, MY_LOCATION_LABEL, pickupFieldText} from '../formats.ts';
import {booking, type GpsObservation, passengerSession, shell} from '../state.ts';
import {renderHomePickup} from './pickup-card.ts';
import {renderedPickupStreet} from './pickup-street.ts';

/*
 * What an automatic pickup is called. The texts stay Bulgarian in the booking and are compared here; the screens show
 * them in the reader's language.
 */
const NEAR = 'Близо до ';
const AT = 'Точка до ';

const LOOKUP_LIMIT = 8000; // ms
const WORTH_A_LOOKUP = 5; // m of certainty gained

let pickupLabelLookup: AbortController | null = null;

/**
 * The label for the server's address at a fix. The server's own "near" only knows one corner of each road, so such a
 * street counts when the drawn roads agree.
 */
export function pickupAddressAtFix(address: string | null | undefined, fix: GpsObservation): string {
  const vague = [NEAR, AT].some(start => address?.startsWith(start)) || isBarePin(address);
  const trusted = address && address !== MY_LOCATION_LABEL && !vague;
  if (trusted) return address;

  const street = drawnStreet(shell.passengerMap?.getMap(), fix);
  if (street) return NEAR + street;
  return address?.startsWith(AT) ? address : MY_LOCATION_LABEL;
}

function drawnStreet(map: RendererMap | null | undefined, fix: GpsObservation): string | null {
  try {
    return map ? renderedPickupStreet(map, fix) : null;
  } catch {
    return null; // a map between two styles
  }
}

/** Looks for the street of an automatic pickup that has only a vague label, and relabels that very object. */
export function improveAutomaticPickupLabel(point: BookingPoint, fix: GpsObservation): void {
  if (point.address !== MY_LOCATION_LABEL && !point.address.startsWith(AT)) return;
  pickupLabelLookup?.abort();

  const lookup = new AbortController();
  const {signal} = lookup;
  const session = passengerSession();
  const deadline = setTimeout(() => lookup.abort(), LOOKUP_LIMIT);
  pickupLabelLookup = lookup;
  signal.addEventListener('abort', () => {
    clearTimeout(deadline);
    if (pickupLabelLookup === lookup) pickupLabelLookup = null;
  });

  const current = () =>
    !signal.aborted &&
    booking.pickup === point &&
    !booking.passengerOrderPending &&
    session() &&
    !document.hidden &&
    (isVisible('s-home') || isVisible('s-options') || destinationFieldVisible());

  function found(street: string | null | undefined) {
    if (!street || !current()) return;
    lookup.abort();
    point.address = NEAR + street;
    renderHomePickup();
    if (isVisible('s-dest')) element<HTMLInputElement>('inp-pickup').value = pickupFieldText(point.address);
    if (isVisible('s-options')) {
      element('quote-pickup-label').textContent = bookingPlace(point, 'Избрано място за вземане');
    }
  }

  const map = shell.passengerMap;
  if (!map) return;
  map.lookupPickupStreet?.(fix, signal).then(found, () => undefined);
  void map.whenStarted().then(() => watchDrawnRoads(map, fix, {signal, current, found}));
}

const destinationFieldVisible = () => isVisible('s-dest') && addressSearch.field === 'dropoff';

interface Lookup {
  signal: AbortSignal;
  current(): boolean;
  found(street: string): void;
}

/** Asks the drawn roads again whenever more of them may have come. */
function watchDrawnRoads(scene: MobilitySceneProxy, fix: GpsObservation, {signal, current, found}: Lookup): void {
  const map = scene.getMap();
  if (!map || signal.aborted) return;

  function stop() {
    map?.off('sourcedata', sourceChanged);
    map?.off('idle', look);
    signal.removeEventListener('abort', stop);
  }
  function look() {
    if (shell.passengerMap?.getMap() !== map || !current()) {
      stop();
      return;
    }
    const street = drawnStreet(map, fix);
    if (!street) return;
    stop();
    found(street);
  }
  function sourceChanged({sourceId}: {sourceId?: string}) {
    if (!sourceId || sourceId === map?.getLayer('roads')?.source) look();
  }

  map.on('sourcedata', sourceChanged);
  map.on('idle', look);
  signal.addEventListener('abort', stop);
  look();
}

/** The passenger walks on and the pickup stays; only what is known about its place gets better. */
export function refinePickupLabelFromGps(fix: GpsObservation): void {
  const automatic = booking.lastAutomaticPickup;
  if (!automatic || booking.pickup !== automatic.point || !Number.isFinite(automatic.accuracy)) return;
  if (fix.accuracy >= automatic.accuracy || !isVisible('s-home') || document.hidden) return;

  const accuracy = fix.accuracy + metresApart(fix, automatic.point);
  if (automatic.accuracy - accuracy < WORTH_A_LOOKUP) return;
  automatic.accuracy = accuracy;
  const {lat, lng} = automatic.point;
  improveAutomaticPickupLabel(automatic.point, {lat, lng, accuracy, observed_at: fix.observed_at});
}
