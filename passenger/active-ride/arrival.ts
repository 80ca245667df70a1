import {clockText} from '../../shared/clock-text.ts';
import {fmtMin} from '../../shared/lib/formats.ts';
import {page} from '../../shared/page-scope.ts';
import type {Id, RideRecord} from '../../shared/records.ts';
import {serviceNow} from '../../shared/service-clock.ts';
import {element} from '../page/library.ts';
import {paintApproachLine} from './approach-line.ts';
import {prefetchArrivalWhenClose} from './boarding-prefetch.ts';
import {activeLabel, activeText, activeVisible} from './live-text.ts';
import {activeRoadStop} from './ride-words.ts';

const FRESH = 60_000; // ms; an older fix says nothing about now any more
/** Keeps the line's height while there is no estimate. */
const BLANK = '\u00A0';

let activeEta: number | null = null;
/** When the fix behind the estimate was taken. */
let activeEtaTimestamp: number | null = null;
let activeEtaApproximate = true;
/** What the estimate was made for. */
let activeEtaScope = '';
/** What the arrival area says, so that a fix that changes none of it writes nothing. */
let activeArrivalKey = '';
let activeRideEtaShown: Id | null = null;

/** Forgets the estimate when the ride is in another phase, with another driver or goes elsewhere. */
export function scopeArrival(ride: RideRecord): void {
  const {id, driver, times, status, address_version, pickup, dropoff} = ride;
  const stop = activeRoadStop(ride);
  const places = [pickup, stop, dropoff].flatMap(place => [place?.lat, place?.lng]);
  const scope = JSON.stringify([id, driver?.id, times?.assigned_at, status, address_version, ...places]);
  if (scope === activeEtaScope) return;
  forgetArrival();
  activeEtaScope = scope;
  activeArrivalKey = '';
}

export function forgetArrival(): void {
  activeEta = null;
  activeEtaTimestamp = null;
  activeEtaApproximate = true;
  activeEtaScope = '';
}

/** Paints what is known; the ride may be in another phase than when it was told. */
export const repaintArrival = (): void => activeArrival(activeEta, activeEtaTimestamp, activeEtaApproximate);

/** Takes the map's estimate: seconds from now, and the time (ms) of the fix that it was made from. */
export function activeArrival(eta: number | null, ts: number | null, approximate = true): void {
  activeEta = typeof eta === 'number' && Number.isFinite(eta) ? eta : null;
  activeEtaTimestamp = ts;
  activeEtaApproximate = approximate;
  page.OstrelRideUpdates?.setEta(activeEta, ts, approximate);
  if (activeEta !== null) prefetchArrivalWhenClose({eta: activeEta});

  const ride = page.currentRide;
  const status = ride?.status;
  const now = Date.now();
  const fresh = status !== 'waiting' && activeEta !== null && Boolean(ts) && serviceNow() - Number(ts) < FRESH;
  paintApproachLine(ride, activeEta, fresh);

  const minutes = fresh ? `${approximate ? '≈ ' : ''}${fmtMin(activeEta)}` : '';
  const clock = fresh ? clockText(now + Number(activeEta) * 1000) : '';
  const key = [status, minutes, clock].join('|');
  if (key === activeArrivalKey) return;
  activeArrivalKey = key;

  const line = element('active-arrive-line');
  activeVisible(line, status === 'assigned');
  if (status === 'waiting') {
    paintState('waiting', 'Автомобилът те чака');
    write('active-arrival-time', '', true);
    writeLine(line, '', '', true);
    return;
  }
  if (!fresh) {
    paintState('updating', 'Обновяваме…', 'Обновяваме часа на пристигане');
    write('active-arrival-time', '', true);
    line.dataset['pending'] = '';
    writeLine(line, BLANK, BLANK, true);
    return;
  }

  const first = status === 'in_progress' && activeRideEtaShown !== ride?.id;
  if (first) activeRideEtaShown = ride?.id ?? null;
  paintState('fresh', minutes, `Пристигане след ${minutes}`, first);
  write('active-arrival-time', clock, first);
  const pending = line.dataset['pending'] !== undefined || line.childElementCount === 0;
  delete line.dataset['pending'];
  writeLine(line, minutes, clock, pending);
}

function paintState(state: 'fresh' | 'waiting' | 'updating', text: string, label = text, instant = false): void {
  const eta = element('act-eta');
  const rolls = state === 'fresh' && eta.dataset['state'] === 'fresh';
  if (eta.dataset['state'] !== state) eta.dataset['state'] = state;
  activeLabel(eta, 'aria-label', label);
  activeText(eta, text, rolls ? 'roll' : 'swap', {instant: instant || state === 'waiting'});
}

const write = (id: string, text: string, instant: boolean) => activeText(element(id), text, 'roll', {instant});

/** The two parts stay in the page for good: only their words change. */
function writeLine(line: HTMLElement, minutes: string, clock: string, instant: boolean): void {
  const [duration = part('b', 'active-eta-duration'), time = part('span', 'active-eta-clock')] =
    line.querySelectorAll<HTMLElement>(':scope > *');
  if (!duration.isConnected) line.replaceChildren(duration, ' ', time);
  activeText(duration, minutes, 'roll', {instant});
  activeText(time, clock, 'roll', {instant});
}

function part(tag: 'b' | 'span', className: string): HTMLElement {
  const element = document.createElement(tag);
  element.className = className;
  return element;
}
