/*
 * Helpers for what is put on the map: translated text, GeoJSON shells and two cars seen from
 * above. One car is a DOM element whose picture loads by itself; the other is painted on a
 * temporary canvas and handed to the map under an id. No state is kept here, and the translator is
 * looked up on the page at each call.
 */
import type {Feature, FeatureCollection, LineString} from 'geojson';
import {page} from '../../../shared/page-scope.ts';
import {roundedRectPath} from '../city-cars/canvas-path.ts';
import type {LngLat, RendererMap} from '../types.ts';

interface PassengerLocale {
  t?(text: string): string;
}

/** Absent where the page has no language switch. */
export function passengerLocale(): PassengerLocale | undefined {
  return (page as {OstrelPassengerLocale?: PassengerLocale}).OstrelPassengerLocale;
}

/** Texts on the canvas lie beyond the page's translator. */
export function localeText(text: string): string {
  return text ? (passengerLocale()?.t?.(text) ?? text) : text;
}

export const empty = (): FeatureCollection => ({type: 'FeatureCollection', features: []});

/**
 * Fewer than two points make no line, so they give empty coordinates. Longer lists are copied, so
 * later pushes to the caller's array stay out of the feature.
 */
export const line = (coordinates: readonly LngLat[]): Feature<LineString> => ({
  type: 'Feature',
  properties: {},
  geometry: {type: 'LineString', coordinates: coordinates.length > 1 ? [...coordinates] : []},
});

/** A car seen from above; the element that a marker turns to its heading. */
export function taxiPlanMarker(ownVehicle = false): HTMLElement {
  const element = document.createElement('div');
  element.className = ownVehicle ? 'mobility-taxi-plan own-vehicle' : 'mobility-taxi-plan';
  const picture = new Image();
  picture.alt = '';
  picture.decoding = 'async';
  picture.draggable = false;
  picture.addEventListener('load', () => element.classList.add('image-ready'));
  picture.src = page.ostrelAssetUrl?.('/shared/vehicle-plan.webp') ?? '/shared/vehicle-plan.webp';
  element.append(picture);
  return element;
}

/** Registers a car seen from above, front up, as an image of the map's symbols. */
export function fleetSprite(map: RendererMap, id: string, body: string, roof: string, outline?: string): void {
  const canvas = document.createElement('canvas');
  canvas.width = 40;
  canvas.height = 72;
  const context = canvas.getContext('2d', {willReadFrequently: true}); // read right back
  // The first image under an id stays, even if later calls bring other colours.
  if (!context || map.hasImage(id)) return;
  const fill = (color: string, ...boxes: [x: number, y: number, width: number, height: number][]) => {
    context.fillStyle = color;
    for (const box of boxes) context.fillRect(...box);
  };
  const rounded = (color: string, box: [x: number, y: number, width: number, height: number], radii: number[]) => {
    context.beginPath();
    roundedRectPath(context, ...box, radii);
    context.fillStyle = color;
    context.fill();
  };

  fill('#0a0b0d', [3, 12, 6, 14], [31, 12, 6, 14], [3, 47, 6, 14], [31, 47, 6, 14]); // wheels
  rounded(body, [8, 3, 24, 65], [10, 10, 6, 6]);
  if (outline) {
    context.strokeStyle = outline;
    context.lineWidth = 4;
    // Filling keeps the current path, so this traces the body just drawn; the next rounded()
    // starts a new path. Half the width falls outside: the body's 8 to 32 across becomes 6 to 34.
    context.stroke();
  }
  rounded('#172022', [11, 20, 18, 31], [6]);
  fill(roof, [11, 32, 18, 11]);
  fill('#ffffff', [10, 7, 7, 2], [23, 7, 7, 2]);
  fill('#a75556', [10, 62, 7, 2], [23, 62, 7, 2]);
  // At ratio 2 the 40 by 72 canvas shows as 20 by 36 CSS pixels at icon size 1.
  map.addImage(id, context.getImageData(0, 0, canvas.width, canvas.height), {pixelRatio: 2});
}
