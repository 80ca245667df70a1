import {compassHeading, type OrientationReading} from './direction.ts';

const EVENTS = ['deviceorientationabsolute', 'deviceorientation'];

interface CompassOptions {
  /** Still wanted, after the passenger was asked. */
  wanted(): boolean;
  onHeading(heading: number): void;
}

/** Follows the way that the phone is turned. Without a compass, or the right to read it, nothing is told. */
export function createCompass({wanted, onHeading}: CompassOptions) {
  let listening: AbortController | null = null;

  function stop(): void {
    listening?.abort();
    listening = null;
  }

  async function start(): Promise<void> {
    stop();
    listening = new AbortController();
    const {signal} = listening;
    if (!(await isPermitted()) || signal.aborted || !wanted()) return;
    for (const name of EVENTS) addEventListener(name, event => read(event as OrientationReading), {signal});
  }

  function read(event: OrientationReading): void {
    const measured = event.absolute === true || Number.isFinite(event.webkitCompassHeading);
    if (measured && wanted()) onHeading(compassHeading(event, screenAngle()));
  }

  return {start, stop};
}

/** Some platforms ask the passenger, and only within the task of a tap: nothing may be awaited before this. */
async function isPermitted(): Promise<boolean> {
  const {DeviceOrientationEvent: orientation} = globalThis as {
    DeviceOrientationEvent?: {requestPermission?(absolute: boolean): Promise<string>};
  };
  if (!orientation?.requestPermission) return true;
  return (await orientation.requestPermission(true).catch(() => 'denied')) === 'granted';
}

const screenAngle = (): number => screen.orientation?.angle ?? (window as {orientation?: number}).orientation ?? 0;
