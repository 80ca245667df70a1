const UNDER_WAY = 'kx_passenger_under_way';
const LONGEST = 3 * 3_600_000; // ms from one record of a ride to its end, however long the page was closed

/**
 * Whether this device last showed the passenger a ride with a driver. The next start then fetches the ride's screen before
 * the map, without waiting for the service to say that the ride goes on.
 */
export function wasUnderWay(): boolean {
  try {
    return Date.now() - Number(localStorage.getItem(UNDER_WAY)) < LONGEST;
  } catch {
    return false;
  }
}

export function rememberUnderWay(underWay: boolean): void {
  try {
    if (underWay) localStorage.setItem(UNDER_WAY, String(Date.now()));
    else localStorage.removeItem(UNDER_WAY);
  } catch {
    // the next start is a little slower
  }
}
