import type {DisplayMode, MapMode} from '../types.ts';

interface PreferenceOwner {
  appearance?: string | undefined;
  mode?: MapMode | undefined;
  displayPreferenceKey?: string | undefined;
}

/** Where a map keeps its choice of 2D or 3D. */
export function mapDisplayPreferenceKey({appearance, mode, displayPreferenceKey}: PreferenceOwner = {}): string {
  if (displayPreferenceKey && /^kx_[a-z0-9_]{1,64}$/.test(displayPreferenceKey)) return displayPreferenceKey;
  if (appearance === 'passenger-ride') return 'kx_passenger_display_mode';
  if (mode === 'dispatch') return 'kx_dispatcher_display_mode';
  if (mode === 'navigation' || mode === 'approach') return 'kx_driver_display_mode';
  return 'kx_map_display_mode';
}

/** An explicit mode, else the stored choice, else the mode of a first use. */
export function readMapDisplayMode(
  storage: Pick<Storage, 'getItem'> | null | undefined,
  key: string,
  explicitMode?: unknown,
): DisplayMode {
  if (isDisplayMode(explicitMode)) return explicitMode;
  try {
    return passengerDeviceDisplayMode(storage?.getItem(key));
  } catch {
    return passengerDeviceDisplayMode(null);
  }
}

export function writeMapDisplayMode(
  storage: Pick<Storage, 'setItem'> | null | undefined,
  key: string,
  mode: unknown,
): void {
  if (!isDisplayMode(mode)) return;
  try {
    storage?.setItem(key, mode);
  } catch {
    // The choice then lasts as long as the page.
  }
}

/** A first use is flat on every device, whatever its hardware. */
export function passengerDeviceDisplayMode(saved: unknown): DisplayMode {
  return isDisplayMode(saved) ? saved : '2d';
}

function isDisplayMode(value: unknown): value is DisplayMode {
  return value === '2d' || value === '3d';
}
