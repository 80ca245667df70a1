import type {DivIcon, LatLngExpression, Marker} from 'leaflet';
import {page} from '../page-scope.ts';
import {flatMapWidget} from './flat-map-widget.ts';
import {esc, icon} from './page.ts';

const COLOUR = /^(?:#[\da-f]{3,8}|[a-z]+|(?:rgb|hsl)a?\([\d\s.,%/]+\)|var\(--[\w-]+\))$/i;

/** A car seen from above, its arrow turned by the heading in degrees clockwise from north. */
export function carIcon(
  heading?: number | null,
  color = '#197a52',
  label: string | number | null = '',
  selected = false,
  variant: '' | 'fleet-peer' = '',
): DivIcon {
  const peer = variant === 'fleet-peer';
  const turn = Number.isFinite(heading) ? Math.round(Number(heading)) : 0;
  const paint = COLOUR.test(color) ? color : '#197a52'; // colours come with the data of the fleet
  const name = label === null || label === '' ? '' : `<span class="marker-label">${esc(label)}</span>`;
  return markerIcon({
    className: peer ? 'car-marker fleet-peer' : 'car-marker',
    size: peer ? 22 : 38,
    html: `<div class="mobility-marker${selected ? ' selected' : ''}" style="--marker:${paint}"><span style="transform:rotate(${turn}deg)">${icon(peer ? 'car' : 'navigation')}</span>${name}</div>`,
  });
}

/** `a` is where the ride begins, anything else where it ends. */
export function pinIcon(kind: string): DivIcon {
  return markerIcon({className: '', size: 26, html: `<div class="pin-${kind === 'a' ? 'a' : 'b'}"></div>`});
}

function markerIcon({className, size, html}: {className: string; size: number; html: string}): DivIcon {
  return flatMapWidget().divIcon({className, html, iconSize: [size, size], iconAnchor: [size / 2, size / 2]});
}

const glides = new WeakMap<Marker, number>();

/** Glides a marker to a new position in a straight line. A newer glide takes over from where the marker is. */
export function smoothMove(marker: Marker, position: LatLngExpression, durationMs = 900): void {
  cancelAnimationFrame(glides.get(marker) ?? 0);
  const still = page.OstrelMotion?.reduced() ?? matchMedia('(prefers-reduced-motion: reduce)').matches;
  if (still || durationMs <= 0) {
    marker.setLatLng(position);
    return;
  }

  const from = marker.getLatLng();
  const to = flatMapWidget().latLng(position);
  const began = performance.now();
  const step = () => {
    const share = Math.min(1, (performance.now() - began) / durationMs);
    marker.setLatLng([from.lat + (to.lat - from.lat) * share, from.lng + (to.lng - from.lng) * share]);
    if (share < 1) glides.set(marker, requestAnimationFrame(step));
  };
  glides.set(marker, requestAnimationFrame(step));
}

declare global {
  interface PageNames {
    carIcon: typeof carIcon;
    pinIcon: typeof pinIcon;
    smoothMove: typeof smoothMove;
  }
}
