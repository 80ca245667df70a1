import {$} from '../../shared/lib/page.ts';
import type {DisplayMode} from '../active/types.ts';
import {element, isVisible} from '../page/library.ts';
import {activeLabel, activeText, activeVisible} from './live-text.ts';
import {active} from './state.ts';
import {measureActiveHeader, preferredActiveMapMode} from './viewport.ts';

/* The buttons that float on the ride's map, and the colour of the browser around it. */

let activeMapDisplayMode: DisplayMode = '3d';

export function initializeActiveDisplayMode(): void {
  updateActiveDisplayMode(preferredActiveMapMode());
  const toggle = element<HTMLButtonElement>('active-map-mode');
  toggle.addEventListener('click', toggleDisplayMode);
  toggle.disabled = false;
  const satellite = element('active-map-satellite');
  satellite.addEventListener('click', () => {
    active.activeScene?.setSatellite(satellite.getAttribute('aria-pressed') !== 'true');
  });
}

/** Shows which way the map is drawn; the button names the other one. */
export function updateActiveDisplayMode(mode: string): void {
  activeMapDisplayMode = mode === '2d' ? '2d' : '3d';
  const other = otherMode().toUpperCase();
  const toggle = element('active-map-mode');
  activeText(toggle, other, 'swap', {instant: true});
  activeLabel(toggle, 'aria-label', `Премини към ${other} карта`);
  activeLabel(toggle, 'title', `Премини към ${other} карта`);
  element('s-active').dataset['mapMode'] = activeMapDisplayMode;
}

const otherMode = (): DisplayMode => (activeMapDisplayMode === '3d' ? '2d' : '3d');

/** The map keeps the choice itself and reports it back; without one the choice waits for the next. */
function toggleDisplayMode(): void {
  const next = otherMode();
  if (active.activeScene) {
    active.activeScene.setDisplayMode(next);
    return;
  }
  try {
    localStorage.setItem('kx_passenger_display_mode', next);
  } catch {
    // it holds for as long as the page does
  }
  updateActiveDisplayMode(next);
}

/** Shows how the camera goes along; the button leads back to the car, or away from it to the whole route. */
export function updateActiveViewMode(mode: string | undefined): void {
  const view = mode === 'route' || mode === 'free' ? mode : 'near';
  const follows = view === 'near';
  const {dataset} = element('s-active');
  const changed = dataset['cameraView'] !== view;
  if (changed) dataset['cameraView'] = view;

  const toggle = element<HTMLButtonElement>('active-view-toggle');
  const label = follows ? 'Покажи целия маршрут' : 'Следвай автомобила отблизо';
  activeText(element('active-view-label'), follows ? 'Маршрут' : 'Към колата', 'swap', {instant: true});
  activeVisible(element('active-view-route-icon'), follows);
  activeVisible(element('active-view-car-icon'), !follows);
  if (changed) measureActiveHeader();
  activeLabel(toggle, 'aria-label', label);
  activeLabel(toggle, 'title', label);
  const disabled = active.activeScene === null;
  if (toggle.disabled !== disabled) toggle.disabled = disabled;
}

export function toggleActiveView(): void {
  const {activeScene: map} = active;
  if (element('s-active').dataset['cameraView'] === 'near') map?.overview();
  else map?.recenter();
}

const COLOURS = {
  light: {ride: '#f5f7f4', other: '#f3f5f3'},
  dark: {ride: '#080a09', other: '#0d0e0f'},
};

export function updateActiveRideThemeColor(shown = isVisible('s-active')): void {
  const theme = document.documentElement.dataset['theme'] === 'light' ? 'light' : 'dark';
  const colour = COLOURS[theme][shown ? 'ride' : 'other'];
  const meta = $<HTMLMetaElement>('meta[name="theme-color"]');
  if (meta && meta.content !== colour) meta.content = colour;
}
