/*
 * Builds the small page behind a shared link as one string. It needs no script, since the browser
 * loads it again every ten seconds. A missing ride, or a status without an entry in `PHASES`, gets
 * the heading for no active ride.
 */
import type {RideRecord} from '../../shared/records.ts';

const PHASES: Partial<Record<RideRecord['status'], string>> = {
  assigned: 'Таксито идва',
  waiting: 'Таксито чака на адреса',
  in_progress: 'На път към дестинацията',
};

/**
 * One pass replaces all five characters, so the `&` of a new entity is not escaped again: `<`
 * becomes `&#60;`.
 */
const escaped = (text: string) => text.replace(/[&<>"']/g, character => `&#${character.charCodeAt(0)};`);

/** What somebody sees who was sent the link of a ride. */
export function sharedRidePage(ride: RideRecord | null): string {
  const car = ride?.driver?.vehicle;
  const lines = ride
    ? [`${ride.pickup.address} → ${ride.dropoff.address}`, `${car?.make} ${car?.model} · ${car?.plate}`]
    : ['Споделянето е спряно или курсът е приключил.'];
  return `<!doctype html>
<html lang="bg">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta http-equiv="refresh" content="10">
<title>Споделено пътуване</title>
<style>:root { color-scheme: light dark; font: 17px/1.5 system-ui, sans-serif } body { max-width: 28rem; margin: 15vh auto; padding: 0 1.25rem }</style>
<h1>${escaped((ride && PHASES[ride.status]) ?? 'Няма активно пътуване')}</h1>
${lines.map(line => `<p>${escaped(line)}</p>`).join('\n')}
</html>
`;
}
