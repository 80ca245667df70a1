import {importModule} from '../../shared/import-module.ts';
import {page} from '../../shared/page-scope.ts';
import {createVisualLifecycle, type InspectionModule} from './car-view.ts';
import {createCompass} from './compass.ts';
import {createContents} from './contents.ts';
import {createFinder, type FinderContext, type FinderView} from './finder.ts';

interface FinderDialogOptions {
  dialog: HTMLDialogElement;
  context(): FinderContext;
  request(path: string): Promise<unknown>;
}

/** The dialog on the page: opens and closes as the finder says, and lends it the phone's compass. */
export function createFinderDialog({dialog, context, request}: FinderDialogOptions) {
  /** Open for the passenger; an earlier closing may still be on its way out. */
  let shown = false;
  let covered = false;
  /** The controller closes before it starts; the passenger sees none of that. */
  let starting = false;
  let byPassenger = false;
  let openedFrom: Element | null = null;
  /** The passenger came by touch: a ring around what has the focus would look like a choice. */
  let touched = false;

  const contents = createContents(dialog);
  const controller = createFinder({context, request, paint});
  const compass = createCompass({wanted: controller.isOpen, onHeading: controller.heading});
  const car = createCar(dialog, () => shown, context);

  function paint(view: FinderView): void {
    if (!view.open) {
      if (!starting) leave();
      return;
    }
    if (!shown) enter();
    if (!contents.paint(view, context().ride?.driver?.vehicle)) return;
    cover(true);
    car.sync();
  }

  function enter(): void {
    shown = true;
    openedFrom = document.activeElement;
    touched = openedFrom?.matches(':focus-visible:not([data-unasked])') !== true;
    page.PassengerJourneyMotion?.prepareDialog?.(dialog);
    if (!dialog.open) dialog.showModal();
    if (touched) hideRing();
  }

  /** With motion when the passenger asked for it, else at once: what comes next may need the screen. */
  function leave(): void {
    shown = false;
    compass.stop();
    contents.forget();
    const close = page.PassengerJourneyMotion?.closeDialog;
    if (dialog.open && close) close(dialog, {instant: !byPassenger || document.hidden, after: gone});
    else {
      dialog.close();
      gone();
    }
  }

  function gone(): void {
    if (shown) return;
    car.destroy();
    cover(false);
  }

  function cover(now: boolean): void {
    if (covered === now) return;
    covered = now;
    document.dispatchEvent(new CustomEvent('passenger-inspection-visibility', {detail: {covered}}));
  }

  /** Opens, or begins anew in an open dialog. To be called in the task of the passenger's tap, for the compass. */
  function start(): void {
    starting = true;
    controller.start();
    starting = false;
    if (controller.isOpen()) void compass.start();
    else leave();
  }

  function closeByPassenger(): void {
    byPassenger = true;
    controller.close();
    byPassenger = false;
  }

  const press = (name: string, work: () => void) =>
    dialog.querySelector(`#find-vehicle-${name}`)?.addEventListener('click', work);
  press('close', closeByPassenger);
  press('retry', () => controller.isOpen() && start());
  press('call', () => {
    const ride = context().ride;
    if (ride && controller.isOpen()) page.OstrelPassengerContact?.call(ride.id);
  });
  dialog.addEventListener('cancel', event => {
    event.preventDefault();
    closeByPassenger();
  });
  dialog.addEventListener('close', () => {
    if (dialog.open) return; // opened again before the platform told of the closing
    if (controller.isOpen()) controller.close();
    const lost = !document.activeElement || document.activeElement === document.body;
    if (lost && openedFrom instanceof HTMLElement) openedFrom.focus({preventScroll: true});
    if (touched && document.activeElement === openedFrom) hideRing();
  });
  document.addEventListener('themechange', () => shown && car.sync());

  return {controller, start};
}

/** Until the passenger goes on by keys. */
function hideRing(): void {
  const control = document.activeElement;
  control?.setAttribute('data-unasked', '');
  for (const end of ['keydown', 'blur']) {
    control?.addEventListener(end, () => control.removeAttribute('data-unasked'), {once: true});
  }
}

function createCar(dialog: HTMLDialogElement, shown: () => boolean, context: () => FinderContext) {
  const stage = dialog.querySelector<HTMLElement>('#find-vehicle-stage');
  const place = dialog.querySelector<HTMLElement>('#find-vehicle-render');
  const theme = () => (document.documentElement.dataset['theme'] === 'light' ? 'light' : 'dark');

  return createVisualLifecycle({
    // the place is hidden in a release that cannot draw the car
    active: () =>
      shown() && stage?.hidden === false && place?.hidden === false && !document.hidden && !savesData() && !isSlow(),
    load: (): Promise<InspectionModule> => importModule('/shared/maps/vehicle-inspection.js'),
    mount({mountVehicleInspection}, events) {
      const model = page.VehiclePresentation?.companyVehicleModel(context().ride?.driver?.vehicle);
      if (!place || !model) throw new Error('There is no car to draw.');
      return mountVehicleInspection(place, {
        ...events,
        presentation: 'finder',
        modelUrl: model.assets.map,
        theme: theme(),
        reducedMotion: matchMedia('(prefers-reduced-motion: reduce)').matches,
      });
    },
    fallback(picture) {
      if (place) place.dataset['ready'] = String(!picture);
    },
    theme,
  });
}

const savesData = () => (navigator as {connection?: {saveData?: boolean}}).connection?.saveData === true;
const isSlow = () => page.OstrelUiMotion?.current().tier === 'low';
