const BUDGET = {ordinary: 1_250_000, constrained: 850_000}; // device pixels

/** What the browser tells of the device; it may tell nothing. */
export interface DeviceHints {
  saveData?: boolean | undefined;
  cores?: number | undefined;
  /** In gigabytes. */
  memory?: number | undefined;
}

interface CanvasSize extends DeviceHints {
  /** In CSS pixels. */
  width: number;
  height: number;
  pixelRatio?: number;
}

type Hinting = Navigator & {connection?: {saveData?: boolean}; deviceMemory?: number};

export function deviceHints(): DeviceHints {
  const {connection, hardwareConcurrency, deviceMemory} = (globalThis.navigator ?? {}) as Partial<Hinting>;
  return {saveData: connection?.saveData === true, cores: hardwareConcurrency, memory: deviceMemory};
}

/** Fine enough for a car's edges on any screen, and never more pixels than the device draws with ease. */
export function heroPresentationPixelRatio({width, height, pixelRatio, ...given}: CanvasSize): number {
  const hints = {...deviceHints(), ...given};
  const constrained = hints.saveData === true || atMost(4, hints.cores) || atMost(4, hints.memory);
  const native = Math.max(1, pixelRatio ?? globalThis.devicePixelRatio ?? 1) || 1;
  const requested = constrained ? Math.min(native, 1.25) : Math.max(1.5, Math.min(native, 2));
  const area = Math.max(1, (width || 1) * (height || 1));
  const budget = constrained ? BUDGET.constrained : BUDGET.ordinary;
  return Math.max(0.75, Math.min(requested, Math.sqrt(budget / area)));
}

/** False for what the browser keeps to itself, which some report as zero. */
const atMost = (limit: number, value = 0) => value > 0 && value <= limit;
