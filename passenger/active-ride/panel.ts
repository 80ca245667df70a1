/*
 * Paints the ride screen from each live record and keeps the panel's height and lift in step with
 * the phases of the ride. `renderActiveRideView` first lets `acceptPhase` decide whether the
 * record brings a moment, then hands the ride to the page's other modules, runs the paint
 * functions and stores the scene job before `syncActiveScene` is called or deferred. Texts, labels
 * and visibility go through the live-text helpers, which leave equal values alone. What outlives a
 * record is the accepted phase, the identity behind the panel's height and the running lift.
 */
import {clockText} from '../../shared/clock-text.ts';
import {$$} from '../../shared/lib/page.ts';
import {page} from '../../shared/page-scope.ts';
import type {RideRecord} from '../../shared/records.ts';
import {isBarePin} from '../page/bare-pin.ts';
import {element} from '../page/library.ts';
import type {RideRequest} from '../page/neighbours.ts';
import {destinationChangeable} from '../page/ride-record.ts';
import {repaintArrival, scopeArrival} from './arrival.ts';
import {callActiveDriver, setActiveContact} from './call-driver.ts';
import {closeActiveDetails} from './details.ts';
import {activeFact, activeLabel, activeText, activeVisible} from './live-text.ts';
import {updateActiveRideThemeColor, updateActiveViewMode} from './map-controls.ts';
import {acceptPhase, isSameAssignment, type PhaseMoment, type PresentationRide} from './phase.ts';
import {prefetchActiveNavigation, syncActiveScene} from './ride-map.ts';
import {activeRoadStop, fleetLabel, placeLabel, ratingText} from './ride-words.ts';
import {active, type RoadStop, reveal, screenMotion} from './state.ts';
import {updateActiveViewport} from './viewport.ts';
import {freeWaitMinutes, startWaitTimer} from './wait-timer.ts';

/** The last record that counted for the moments of the ride. */
let activePresentationRide: PresentationRide | null = null;
/** The phase for which the panel was last given its height; the passenger may have changed it since. */
let activeViewIdentity = '';

/**
 * The next record then counts as a new assignment and brings no moment. `activeViewIdentity`
 * stays, so a ride that returns in the same phase keeps the height the passenger gave the panel.
 */
export function forgetPresentationRide(): void {
  activePresentationRide = null;
}

/**
 * Paints the ride screen from a live record, whole, and hands the ride to everything that goes along with it. Nothing is
 * written that stands there already: records come often, and live regions, focus and translations depend on it.
 */
export function renderActiveRideView(ride: RideRecord, request: RideRequest): void {
  const {status, driver} = ride;
  scopeArrival(ride);
  updateActiveRideThemeColor(true);

  // Asked before `activePresentationRide` is replaced below; afterwards a new assignment would
  // look familiar.
  const appearing = !isSameAssignment(activePresentationRide, ride);
  // A late record leaves the accepted phase as it was and brings no moment; the painting below
  // still follows `ride` itself.
  const {presented, moment} = acceptPhase(activePresentationRide, ride);
  activePresentationRide = presented;
  const screen = element('s-active');
  if (screen.dataset['phase'] !== status) screen.dataset['phase'] = status;
  restSheet(ride, appearing);
  if (moment === 'arrival') closeActiveDetails({animate: false});

  setActiveContact(ride);
  page.OstrelRideUpdates?.setRide(ride);
  page.PassengerDriverPortrait?.set(ride);
  page.OstrelFindVehicle?.setRide(ride, request); // before the boarding window, which offers it
  page.OstrelRiderLocation?.setRide(ride);
  activeLabel(element('active-profile'), 'aria-label', 'Детайли за пътуването');
  page.OstrelBoarding?.setRide(ride);

  const still = status === 'in_progress' || active.activeBoardingCovered;
  // During the ride, or while `activeBoardingCovered` is set, null stops a running lift and starts
  // none. Otherwise a record without a moment leaves the lift alone, so a quick update after the
  // arrival does not cut it short.
  if (still || moment) animateActivePanel(element('active-arrival-panel'), still ? null : moment);

  const stop = activeRoadStop(ride);
  paintPhase(ride);
  paintActivePickupAccess(ride, stop);
  startWaitTimer(ride);
  paintIdentity(ride);
  paintIconActions(ride);
  paintDestination(ride, stop);
  paintDriver(ride);
  paintPin(ride);
  activeVisible(element('btn-cancel-active'), status !== 'in_progress');

  const changeable = destinationChangeable(ride);
  activeVisible(element('active-edit-trip'), changeable && status !== 'in_progress');
  activeVisible(element('active-edit-trip-detail'), changeable);
  activeVisible(element('active-driver-chat'), status !== 'waiting' && driver?.id !== undefined);
  const actions = element('active-edit-trip').parentElement;
  // The row goes when each of its children is hidden, so this has to follow the lines that show or
  // hide the buttons.
  if (actions) activeVisible(actions, actions.querySelector(':scope > :not([hidden])') !== null);

  // Stored before the call, since `syncActiveScene` is given no arguments.
  active.activeSceneSync = {ride, request, roadStop: stop};
  // Unless the journey motion answers exactly true, the scene is synced at once; that includes a
  // page without this module.
  const deferred = page.PassengerJourneyMotion?.deferRideScene?.(syncActiveScene) === true;
  if (deferred) {
    updateActiveViewMode(screen.dataset['cameraView']);
    prefetchActiveNavigation(ride, request);
  } else {
    syncActiveScene();
  }
  repaintArrival();
  if (deferred) updateActiveViewport(); // the panel's first frame is laid out in place
}

/** Each phase begins at a height of its own: with all there is to know before the ride, out of the way during it. */
function restSheet({id, status}: RideRecord, appearing: boolean): void {
  // For example `r7:assigned`: a new version of the same phase changes nothing here, while
  // `r7:in_progress` sets the height again.
  const identity = `${id}:${status}`;
  if (identity === activeViewIdentity) return;
  activeViewIdentity = identity;
  const riding = status === 'in_progress';
  // Glides just for a change of phase within a known assignment before the ride; a first
  // appearance and the start of the ride are set without animation.
  active.activeBottomSheet?.setState(riding ? 'collapsed' : 'medium', {animate: !appearing && !riding});
}

// The lift

const LIFTS = {
  assignment: {px: 18, ms: 340},
  moment: {px: 8, ms: 300},
};

let lift: Animation | null = null;

/** Lifts the panel for a confirmed change of the ride; without one it only stops a running lift. */
export function animateActivePanel(panel: HTMLElement, transition: PhaseMoment | 'assignment' | null): void {
  cancelPanelLift();
  if (!transition || document.hidden || !screenMotion()) return;
  // The factor scales distance and time together: 0.5 turns a moment's 8 px and 300 ms into 4 px
  // and 150 ms.
  const factor = page.OstrelUiMotion?.current().durationFactor ?? 1;
  const {px, ms} = transition === 'assignment' ? LIFTS.assignment : LIFTS.moment;
  // its own property: the transform may centre a floating panel
  const mine = panel.animate([{translate: `0 ${Math.round(px * factor)}px`}, {translate: '0 0'}], {
    duration: Math.round(ms * factor),
    easing: 'cubic-bezier(.16,1,.3,1)',
  });
  lift = mine;
  // An older animation may report its end after a newer one took its place; the comparison keeps
  // it from cancelling that one.
  mine.onfinish = () => {
    if (lift === mine) cancelPanelLift();
  };
}

export function cancelPanelLift(): void {
  lift?.cancel();
  lift = null;
}

// What happens now

/** The arrival needs no words for those who listen: the heading has them. */
const COPY_WAITING_CHIP = '';

const CHIPS: Partial<Record<RideRecord['status'], string>> = {
  assigned: 'Към мястото на вземане',
  waiting: COPY_WAITING_CHIP,
  in_progress: 'Пътуване на живо',
};

function paintPhase(ride: RideRecord): void {
  const {status} = ride;
  const waits = status === 'waiting';
  activeVisible(element('active-approach'), status !== 'in_progress');
  activeText(element('active-phase-heading'), waits ? 'Колата е тук' : 'Шофьорът идва', 'swap', {
    live: true,
    instant: active.activeBoardingCovered,
  });
  activeVisible(element('active-enter-vehicle'), waits);
  const free = waits ? freeWaitMinutes(ride) : null;
  write('active-wait-limit', free === null ? '' : ` · изчаква до ${free} мин`);
  activeFact(element('active-status-chip'), CHIPS[status] ?? '');
}

/** Writes a line that is hidden while it has nothing to say; `frame` is what goes with it. */
function write(id: string, text: string, frame = id): void {
  // The text is emptied as well as hidden, so an old PIN or place does not linger in the page.
  activeFact(element(id), text);
  activeVisible(element(frame), text !== '');
}

const meets = ({status}: RideRecord) => status === 'assigned' || status === 'waiting';

function paintActivePickupAccess(ride: RideRecord, stop: RoadStop | null): void {
  if (!document.getElementById('active-pickup-access')) return;
  const {pickup, vehicle_pickup: access} = ride;
  // With a separate stopping place this caption stays empty, because the block below names both
  // places; so it does for an address that `isBarePin` recognises.
  const told = !stop && meets(ride) && Boolean(pickup.address) && !isBarePin(pickup.address);
  write('active-pickup-caption-text', told ? placeLabel(pickup) : '', 'active-pickup-caption');

  const offset = access?.offset_m;
  // A missing or non-finite offset leaves the distance out; without an address the line stays
  // empty even if the offset is known. 37.6 is written as 38 м.
  const far = typeof offset === 'number' && Number.isFinite(offset);
  activeFact(element('active-waiting-place'), stop ? placeLabel(pickup, 'Избрано място за вземане') : '');
  const address = stop?.address ?? '';
  activeFact(element('active-stopping-place'), far && address ? `${address} · ${Math.round(offset)} м` : address);
  activeVisible(element('active-pickup-access'), stop !== null);
}

// Who comes

function paintIdentity({driver}: RideRecord): void {
  const {vehicle} = driver ?? {};
  const fleet = fleetLabel(vehicle);
  const plate = vehicle?.plate ?? '';
  activeFact(element('active-summary-name'), driver?.name ?? '');
  activeFact(element('active-summary-plate'), fleet || plate || 'Потвърждаваме таксито');
  // The plate gets its own line once the fleet label has taken the one above. A plate without a
  // fleet label already stands there, and this line is hidden.
  write('active-summary-registration', fleet && plate);
  write('active-summary-car', page.VehiclePresentation?.modelLabel(vehicle) ?? '');
  paintCarPicture(driver);
}

/** Only the very car that comes: a passenger looks for it at the kerb. */
function paintCarPicture(driver: RideRecord['driver']): void {
  const picture = element<HTMLImageElement>('active-identity-car-image');
  const cars = page.VehiclePresentation;
  const model = driver?.id === undefined ? null : cars?.companyVehicleModel(driver.vehicle);
  if (!cars || !model?.exact) {
    activeVisible(picture, false);
    delete picture.dataset['ready'];
    return;
  }
  // The query is cut off and the end compared, because `src` reads back as an absolute address. A
  // picture already in place is not painted again, which would drop its `ready` mark.
  if (!picture.src.split('?')[0]?.endsWith(model.assets.preview)) {
    delete picture.dataset['ready'];
    cars.paintVehicleImage(picture, driver?.vehicle);
  }
  // Shown first, since `carPictureLoaded` refuses a hidden picture; asking at once covers one that
  // has already loaded.
  activeVisible(picture, true);
  carPictureLoaded(picture);
}

export function carPictureLoaded(picture: HTMLImageElement): void {
  const ready = !picture.hidden && picture.complete && picture.naturalWidth > 0;
  if (ready && picture.dataset['ready'] === undefined) picture.dataset['ready'] = '';
}

function paintDriver(ride: RideRecord): void {
  const {id, driver} = ride;
  const {vehicle} = driver ?? {};
  const model = page.VehiclePresentation?.modelLabel(vehicle) ?? '';
  if (!page.PassengerDriverPortrait) {
    // Spreading splits by code point, so a first character made of two code units is not cut in
    // half; an empty name gives the dash.
    const initial = [...(driver?.name ?? '')][0] ?? '—';
    for (const face of $$('#drv-initial, #active-identity [data-driver-initial]')) activeFact(face, initial);
  }
  activeFact(element('drv-name'), driver?.name || 'Проверяваме шофьора');
  activeFact(element('drv-rating'), driver ? ratingText(driver) : '');
  activeFact(element('drv-car'), [fleetLabel(vehicle), model].filter(Boolean).join(' · '));
  activeFact(element('drv-plate'), vehicle?.plate ?? '');

  const call = element<HTMLButtonElement>('btn-call-driver');
  activeLabel(call, 'title', driver?.phone ? 'Обади се на шофьора' : 'Няма телефон · използвай чата');
  // Assigning `onclick` replaces the handler of the record before; a listener added here would
  // pile up with each render.
  call.onclick = () => callActiveDriver(id);
}

// What the passenger can do

const shownPin = (ride: RideRecord): string => (meets(ride) && ride.pickup_pin) || '';

function paintIconActions(ride: RideRecord): void {
  const {id, status, driver, dropoff, estimated_duration_s: duration} = ride;
  const waits = status === 'waiting';
  activeVisible(element('active-icon-actions'), waits);
  const call = element('active-action-call');
  activeLabel(call, 'aria-label', driver?.phone ? 'Обади се на шофьора' : 'Обаждане · няма телефон за шофьора');
  call.onclick = () => callActiveDriver(id);
  const pin = shownPin(ride);
  activeVisible(element('active-action-pin'), pin !== '');
  activeLabel(element('active-action-pin'), 'aria-label', `ПИН при качване ${pin}`.trim());

  // Counted from now: at 09:05 a duration of 600 s gives the clock time of 09:15. A missing, zero,
  // negative or infinite duration leaves the arrival out.
  const arrival = duration && duration > 0 && Number.isFinite(duration) ? clockText(Date.now() + duration * 1000) : '';
  const place = placeLabel(dropoff, 'Избрана дестинация');
  write(
    'active-dropoff-row-text',
    waits ? `${place}${arrival ? ` · пристигане ≈ ${arrival}` : ''}` : '',
    'active-dropoff-row',
  );
  activeLabel(element('active-dropoff-row'), 'title', dropoff.address ?? '');
}

/** Brings the code into view; where it is there already, the eye is led to it. */
export function showPin(): void {
  const code = element('active-visible-pin');
  reveal(code);
  if (screenMotion())
    element('active-visible-pin-digits').animate({scale: [1, 1.2, 1]}, {duration: 360, easing: 'ease-out'});
}

function paintPin(ride: RideRecord): void {
  const pin = shownPin(ride);
  write('active-visible-pin-digits', pin, 'active-visible-pin');
  write('pin-digits', pin, 'pin-banner');
}

function paintDestination(ride: RideRecord, stop: RoadStop | null): void {
  const {status, pickup, dropoff, ride_number: number} = ride;
  const riding = status === 'in_progress';
  // Before the ride the heading names where to meet the car: the road stop if there is one,
  // otherwise the pickup.
  const place = riding ? dropoff : (stop ?? pickup);
  const fallback = riding ? 'Избрана дестинация' : 'Избрано място за вземане';
  const name = riding ? placeLabel(place, fallback) : placeLabel(place, fallback, {whole: true});
  activeFact(element('act-eta-label'), riding ? 'Дестинация' : stop ? 'Спиране' : 'Място на вземане');
  const heading = element('active-destination-name');
  activeFact(heading, name);
  activeLabel(heading, 'title', name);
  activeLabel(element('active-destination-link'), 'aria-label', `${name} · детайли за пътуването`);

  activeFact(element('active-detail-title'), number ? `Пътуване №${number}` : 'Маршрут');
  activeFact(element('active-pickup-name'), placeLabel(pickup, 'Избрано място за вземане', {whole: true}));
  activeFact(element('active-dropoff-name'), placeLabel(dropoff, 'Избрана дестинация', {whole: true}));
}
