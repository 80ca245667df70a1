import type {RendererMap} from '../types.ts';
import type {MeshDetailTier} from './building-material-lod.ts';
import type {GeographicBox} from './building-parts.ts';

/** Everything that changes what a view shows. */
export function poseOf(map: RendererMap): string {
  const {lng, lat} = map.getCenter();
  const {width, height} = map.getCanvas();
  return [lng, lat, map.getZoom(), map.getBearing(), map.getPitch(), width, height].join(':');
}

/** Views with the same key show the same buildings, near enough: from further up the steps are longer. */
export function viewKeyOf(map: RendererMap, {west, south, east, north}: GeographicBox, tier: MeshDetailTier): string {
  const edges = (digits: number) => [west, south, east, north].map(edge => edge.toFixed(digits));
  if (tier.tier === 'street') {
    const {lng, lat} = map.getCenter();
    return ['street', lng.toFixed(4), lat.toFixed(4), ...edges(4)].join(':');
  }
  const steps = [map.getZoom() * 8, map.getBearing() / 3, map.getPitch() / 2].map(Math.round);
  return [JSON.stringify(tier), ...steps, ...edges(3)].join(':');
}

export function covers(area: GeographicBox | null, map: RendererMap): boolean {
  const {lng, lat} = map.getCenter();
  return area !== null && lng >= area.west && lng <= area.east && lat >= area.south && lat <= area.north;
}
