import {Color} from 'three';
import type {Theme} from '../../shared/lib/page.ts';
import type {BoardingPose} from '../boarding-door/boarding-door.ts';
import type {Studio} from './studio.ts';

const DOOR_ANGLE = 0.64; // rad, wide open

/** Each in the dark and by day. */
const colours = (dark: string, light: string): Record<Theme, Color> => ({
  dark: new Color(dark),
  light: new Color(light),
});
const ROAD = colours('#151b18', '#e4ebe6');
const KERB = colours('#394043', '#a6b3ab');

/** What the street fades into: the colour of the window around it. */
export const defaultBackdrop = () => colours('#050708', '#edf1ee');

/** Lights and surfaces for a theme's weight, from 0 in the dark to 1 by day. */
export function paintLook(studio: Studio, weight: number, backdrop: Record<Theme, Color>): void {
  const {scene, renderer, road, kerb, ground} = studio;
  const blend = (target: Color, {dark, light}: Record<Theme, Color>) => target.lerpColors(dark, light, weight);
  blend(ground.color, backdrop);
  // The window changes its colour at once and the street takes a moment, in which its horizon would show as an edge.
  renderer.setClearColor(ground.color, weight > 0 && weight < 1 ? 1 : 0);
  studio.fog.color.copy(ground.color);
  studio.fog.density = 0.033 - 0.025 * weight;
  scene.environmentIntensity = 0.58 + 0.06 * weight;
  renderer.toneMappingExposure = 1.02 + 0.04 * weight;

  blend(road.color, ROAD);
  road.opacity = 0.94 - 0.38 * weight;
  blend(kerb.color, KERB);
  kerb.opacity = 0.12 - 0.08 * weight;

  studio.hemisphere.intensity = 0.28 + 0.1 * weight;
  studio.key.intensity = 2.35 + 0.35 * weight;
  studio.fill.intensity = 0.6 - 0.14 * weight;
  studio.rim.intensity = 0.88 - 0.28 * weight;
  for (const light of studio.headlights) light.intensity = 52 * (1 - 0.9 * weight);
  studio.wash.opacity = 0.2 * (1 - 0.96 * weight);
  studio.under.opacity = 0.32 - 0.1 * weight;
  studio.lamps.setOutput(1, weight);
}

/** The car as it stands, rolls and opens its door. */
export function strikePose(studio: Studio, {door, light, travel, lift}: BoardingPose, weight: number): void {
  studio.hinge.rotation.y = door * DOOR_ANGLE;
  studio.car.position.z = travel;
  for (const wheel of studio.wheels) wheel.rotation.x = travel / studio.rollingRadius;
  for (const focus of studio.focuses) focus.value = travel;
  studio.shadows.update({focus: travel, articulation: door, daylight: weight});
  studio.pool.opacity = light * 0.35 * (1 - 0.65 * weight);
  studio.cabinLight.intensity = light * 0.42 * (1 - 0.55 * weight);

  // From above, a road reflects the sky and no car.
  const risen = Math.min(1, Math.max(0, (lift - 0.25) / 0.55));
  const mirrored = 1 - risen * risen * (3 - 2 * risen);
  const {uHeroReflectionStrength, uHeroRoadFocus} = studio.reflection.material.uniforms;
  uHeroReflectionStrength.value = (0.55 - 0.43 * weight) * mirrored;
  uHeroRoadFocus.value = travel;
  studio.reflection.visible = mirrored > 0;
}
