const REST = 500; // the response curve has gone all but one part in so many when its duration ends
const NEAR = 2; // px
const SLOW = 60; // px/s

/** ms after which a surface that travels `distance` px looks landed, although it still creeps. */
export function landAt(distance: number, duration: number): number {
  const way = Math.abs(distance) || 0;
  if (!(duration > 0) || way < NEAR) return 0;
  const omega = Math.log(REST) / (duration / 1000);
  const landed = (1000 * Math.min(Math.log(way / NEAR), Math.log((omega * way) / SLOW))) / omega;
  return Math.min(duration, Math.max(0, Math.round(landed)));
}
