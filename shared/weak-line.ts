const LARGE = 50_000; // bytes; less comes in one go also where a line is weak
const WEAK = 100; // kB a second for each of several files that share the line

type File = Pick<PerformanceResourceTiming, 'transferSize' | 'requestStart' | 'responseEnd'>;

/**
 * Whether large files that can wait should leave the line to what the passenger waits for. It shows in those that have
 * come, counted from their request, since a queue on the way may let go of a whole file at once; a page whose files were
 * all kept knows only what its browser thinks of the line.
 */
export function isLineWeak(
  files: readonly File[] = performance.getEntriesByType('resource') as PerformanceResourceTiming[],
  {downlink = Number.POSITIVE_INFINITY}: {downlink?: number} = Reflect.get(navigator, 'connection') ?? {},
): boolean {
  const large = files.filter(({transferSize}) => transferSize > LARGE);
  if (large.length === 0) return downlink * 125 < WEAK; // Mbit/s
  return large.every(({transferSize, requestStart, responseEnd}) => transferSize / (responseEnd - requestStart) < WEAK);
}
