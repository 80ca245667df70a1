/*
 * Builds paint keyed by layer id: one colour by road class shared by the street layers, and a
 * single palette colour for tunnels.
 */
import {type LayerPaint, passengerNativeMaterialPalette, roadClassColor} from './native-graphite.ts';

const STREETS = ['roads', 'roads-provider', 'roads-detail', 'roads-bridge', 'roads-detail-bridge'];

/** A driver's streets, which are at full strength at any distance. */
export function regionalRoadPaint(themeWeight = 0, operationalDriver = false): LayerPaint {
  const palette = passengerNativeMaterialPalette(themeWeight, operationalDriver);
  const street = {'line-color': roadClassColor(palette), 'line-opacity': 1};
  // Each street id holds the same object, so changing one entry would change them all.
  return {
    ...Object.fromEntries(STREETS.map(id => [id, street])),
    'roads-tunnel': {'line-color': palette.tunnel, 'line-opacity': 1},
  };
}
