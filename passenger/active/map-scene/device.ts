import type {DeviceHints} from '../types.ts';

interface HintingNavigator {
  deviceMemory?: number;
  hardwareConcurrency?: number;
  connection?: {saveData?: boolean};
}

/** What the device tells about itself right now. */
export function deviceHints(): DeviceHints {
  const {deviceMemory, hardwareConcurrency, connection} = navigator as HintingNavigator;
  return {
    ...(deviceMemory && {memory: deviceMemory}),
    ...(hardwareConcurrency && {cores: hardwareConcurrency}),
    ...(connection?.saveData && {saveData: true}),
  };
}

/** Null where the device refuses storage. */
export function deviceStorage(): Storage | null {
  try {
    return localStorage;
  } catch {
    return null;
  }
}
