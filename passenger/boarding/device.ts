import {importModule} from '../../shared/import-module.ts';
import type {Theme} from '../../shared/lib/page.ts';
import {page} from '../../shared/page-scope.ts';
import type {RideRecord} from '../../shared/records.ts';
import type {PresentationModel} from '../../shared/vehicle-presentation/model-registry.ts';
import type {BoardingSceneModule} from './stage-contract.ts';

/** The browser's knowledge of the connection, where it has any. */
export const connection = () => (navigator as {connection?: EventTarget & {saveData?: boolean}}).connection;

export const reducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)');

/**
 * Shows the car's picture in place of the stage: the passenger wants little motion or little data, the device is weak, or
 * the release has no stage, which the page says by hiding the stage's element.
 */
export function isLimited(): boolean {
  const profile = page.OstrelUiMotion?.current();
  const offered = document.getElementById('boarding-stage')?.hidden === false;
  return !offered || reducedMotion().matches || profile?.reduced === true || profile?.tier === 'low' || savesData();
}

const savesData = () => connection()?.saveData === true;

export const theme = (): Theme => (document.documentElement.dataset['theme'] === 'light' ? 'light' : 'dark');

export const assetUrl = (path: string): string => page.ostrelAssetUrl?.(path) ?? path;

/** The car to show for a driver's vehicle; null while either is unknown. */
export function carModel(ride: RideRecord | null): PresentationModel | null {
  const cars = page.VehiclePresentation;
  const vehicle = ride?.driver?.vehicle;
  if (!cars || ride?.driver?.id == null || !cars.vehicleText(vehicle)) return null;
  return cars.vehicleModel(vehicle);
}

let loading: Promise<BoardingSceneModule> | null = null;

/** Loads the stage's module once; one that could not be loaded is asked for again the next time. */
export function loadStage(): Promise<BoardingSceneModule> {
  loading ??= importModule<BoardingSceneModule>('/shared/maps/boarding-scene.js').catch(failure => {
    loading = null;
    throw failure;
  });
  return loading;
}
