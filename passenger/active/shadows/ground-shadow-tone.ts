import {mix, type Rgb, sceneThemeWeight} from '../appearance/scene-theme.ts';

/** Of fully covered ground in the dark city. */
export const PASSENGER_GROUND_SHADOW_OPACITY = 0.32;

/** Light ground shows a shadow sooner, and a black one would look like a hole in it. */
export const LIGHT_SHADOW = {thinner: 0.34, tone: [0.37, 0.4, 0.41] as Rgb};
export const DARK_SHADOW_GREY = 3 / 255;

interface GroundShadowTone {
  opacity: number;
  color: Rgb;
}

/** The same for the renderer's own fill and for the mask, so that a hand-over between them is not seen. */
export function passengerGroundShadowTheme(weight = 0): GroundShadowTone {
  const light = sceneThemeWeight(weight);
  const [red, green, blue] = LIGHT_SHADOW.tone;
  return {
    opacity: PASSENGER_GROUND_SHADOW_OPACITY * (1 - LIGHT_SHADOW.thinner * light),
    color: [mix(DARK_SHADOW_GREY, red, light), mix(DARK_SHADOW_GREY, green, light), mix(DARK_SHADOW_GREY, blue, light)],
  };
}
