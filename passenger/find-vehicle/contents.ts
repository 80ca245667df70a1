import {distanceText} from '../../shared/distance-text.ts';
import {page} from '../../shared/page-scope.ts';
import type {VehicleRecord} from '../../shared/records.ts';
import {says} from '../../shared/shown-text.ts';
import {turnBetween} from './direction.ts';
import type {OpenFinderView} from './finder.ts';

const LEAN = 14; // % of its width that the light leans to where the arrow points

/**
 * Writes what the dialog says. A turn of the phone moves the arrow and the light alone; everything else stays until it says
 * something new, because it is read out.
 */
export function createContents(dialog: HTMLDialogElement) {
  const part = <E extends HTMLElement>(name: string): E => {
    const found = dialog.querySelector<E>(`#find-vehicle-${name}`);
    if (!found) throw new Error(`The finder has no ${name}.`);
    return found;
  };
  const [arrow, light, metres, retry] = ['arrow', 'light', 'distance', 'retry'].map(part);

  /** Counts on over a whole turn, so that the arrow goes the short way across north. */
  let angle: number | null = null;
  let latest = '';
  let distance = '';

  function show(name: string, visible: boolean): void {
    const target = part(name);
    if (target.hidden === visible) target.hidden = !visible;
  }

  /** Writes a line that is hidden while it has nothing to say; `line` is what goes with it. */
  function write(name: string, text: string, line = name): void {
    const target = part(name);
    if (!says(target, text)) target.textContent = text;
    show(line, text !== '');
  }

  function turn(bearing: number | null): void {
    if (bearing === null) {
      if (angle !== null) light?.style.removeProperty('translate');
      angle = null;
      return;
    }
    const next = angle === null ? bearing : angle + turnBetween(angle, bearing);
    if (next === angle) return;
    angle = next;
    arrow?.style.setProperty('rotate', `${next}deg`);
    light?.style.setProperty('translate', `${(LEAN * Math.sin((next * Math.PI) / 180)).toFixed(2)}%`);
  }

  function writeDistance(text: string): void {
    if (text === distance || !metres) return;
    const before = distance;
    distance = text;
    try {
      if (before && text && page.OstrelMotion) {
        page.OstrelMotion.roll(metres, text);
        return;
      }
    } catch {
      // the number matters, not how it comes
    }
    metres.textContent = text;
  }

  function paintCar({fleetNumber, plate, model, showModel}: OpenFinderView, vehicle: VehicleRecord | undefined): void {
    const numbered = Number.isInteger(fleetNumber);
    write('identity-label', numbered ? 'Номер на таксито' : plate ? 'Регистрационен номер' : 'Автомобил');
    write('number', numbered ? `№${fleetNumber}` : plate || 'Твоето такси');
    write('plate', numbered ? plate : '', 'registration-detail');
    write('model', model);

    show('stage', showModel);
    if (!showModel) return;
    const poster = part<HTMLImageElement>('poster');
    poster.loading = 'eager';
    page.VehiclePresentation?.paintVehicleImage(poster, vehicle);
  }

  function paintSearch(view: OpenFinderView): void {
    const [directed, measured] = [view.bearing !== null, view.distance !== null];
    write('north', directed ? (view.relative ? 'Спрямо телефона' : 'Север е нагоре') : '');
    show('arrow', directed);
    show('near', measured && !directed);
    show('pending', !measured);
    writeDistance(view.distance === null ? '' : `≈ ${distanceText(view.distance)}`);
    show('distance', measured);
    write('status', view.status);
    write('instruction', measured && !directed ? instruction(view) : '');
    write('note', view.note, 'accuracy');

    if (measured && document.activeElement === retry) part('close').focus(); // it goes, the keyboard stays
    show('retry', !measured);
  }

  return {
    /** Answers whether there was more to do than to turn. */
    paint(view: OpenFinderView, vehicle: VehicleRecord | undefined): boolean {
      const {bearing, ...rest} = view;
      turn(bearing);
      const content = JSON.stringify([bearing !== null, rest]);
      if (content === latest) return false;
      latest = content;
      dialog.dataset['signal'] = bearing !== null ? 'direction' : view.distance !== null ? 'near' : 'waiting';
      dialog.dataset['ownVehicle'] = String(view.showModel);
      paintCar(view, vehicle);
      paintSearch(view);
      return true;
    },

    forget(): void {
      turn(null);
      latest = '';
    },
  };
}

function instruction({fleetNumber, plate}: OpenFinderView): string {
  if (Number.isInteger(fleetNumber)) return `Потърси №${fleetNumber} върху таксито.`;
  return plate ? 'Провери регистрационния номер.' : 'Използвай чата или се обади на шофьора.';
}
