const UNDER_WAY = 'kx_passenger_under_way';

/**
 * Whether this device last showed the passenger a ride with a driver. The next start then fetches the ride's screen before
 * the map, without waiting for the service to say that the ride goes on.
 */
export function wasUnderWay(): boolean {
  try {
    return localStorage.getItem(UNDER_WAY) !== null;
  } catch {
    return false;
  }
}

export function rememberUnderWay(underWay: boolean): void {
  if (underWay === wasUnderWay()) return;
  try {
    if (underWay) localStorage.setItem(UNDER_WAY, '1');
    else localStorage.removeItem(UNDER_WAY);
  } catch {
    // the next start is a little slower
  }
}
