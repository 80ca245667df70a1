import type {DropoffAccess} from '../../../shared/records.ts';
import type {Insets} from '../../active/types.ts';
import {element} from '../../page/library.ts';
import {passengerLocale, passengerText} from '../formats.ts';
import {shell} from '../state.ts';

/** Key of the drop-off that the map shows; empty for none. */
let previewedStand = '';

/** Shows beside the search where the car would stop and where the place is entered; null clears it. */
export function previewDestinationAccess(access: DropoffAccess | null): void {
  const map = shell.passengerMap;
  const entrance = access?.entrance;
  const stand = access && entrance ? `${access.lat},${access.lng}` : '';
  if (!map || stand === previewedStand) return;

  previewedStand = stand;
  if (!access || !entrance) {
    map.setPoints([]);
    return;
  }
  // The translation table knows "Вход" as signing in.
  const entranceLabel = passengerLocale() === 'en-GB' ? 'Entrance' : 'Вход';
  map.setPoints([
    {lat: access.lat, lng: access.lng, label: passengerText('Слизане')},
    {lat: entrance.lat, lng: entrance.lng, label: entranceLabel},
  ]);
  map.fitBounds(
    [
      [access.lat, access.lng],
      [entrance.lat, entrance.lng],
    ],
    {padding: besideSheet(), maxZoom: 17.4, pitch: 0},
  );
}

/** The part of the map that the search leaves free, at least a strip of 180 px. */
function besideSheet(): Insets {
  const sheet = element('s-dest').querySelector('.destination-sheet')?.getBoundingClientRect();
  const {innerWidth: width, innerHeight: height} = window;
  if (width <= 600) {
    const covered = height - (sheet?.top ?? height) + 22;
    return {top: 64, right: 36, left: 36, bottom: Math.max(24, Math.min(height - 180, covered))};
  }
  return {top: 60, right: 40, bottom: 52, left: Math.min(width - 180, (sheet?.right ?? 0) + 22)};
}
