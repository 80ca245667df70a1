/*
 * Builds bare models whose materials carry the names that the tuning looks for, runs the tuning or
 * the lamp setter over them, and reads the changed values from the same material objects.
 */
import {Group, Mesh, MeshPhysicalMaterial, MeshStandardMaterial, Texture} from 'three';
import {expect, test} from 'vitest';
import {tuneMapVehicle, vehicleLampTheme} from './vehicle-materials.ts';

const car = (...materials: MeshStandardMaterial[]) =>
  new Group().add(...materials.map(material => new Mesh(undefined, material)));
const named = (name: string, values = {}) => new MeshStandardMaterial({name, ...values});

test('a close-up finish keeps its reflections but not its needle-sharp highlights', () => {
  const paint = new MeshPhysicalMaterial({envMapIntensity: 0.6, clearcoatRoughness: 0.065});
  paint.userData['ostrelHeroFinish'] = true;
  const alloy = named('Ioniq machined silver split-spoke alloy');
  const other = named('Ioniq tyre rubber');
  const studio = new Texture();
  tuneMapVehicle(car(paint, alloy, other), true, studio);
  // Tuning first sets every intensity to 0.45; the flagged finish gets its 0.6 back, and its
  // roughness is raised from 0.065 to the floor of 0.2.
  expect(paint).toMatchObject({envMapIntensity: 0.6, clearcoatRoughness: 0.2});
  expect(alloy).toMatchObject({envMap: studio, envMapIntensity: 1.4});
  expect(other).toMatchObject({envMap: null, envMapIntensity: 0.45});
});

test('the plain car keeps its own red lamps and no surface is pulled forward', () => {
  const red = named('Red LED lamps', {emissiveIntensity: 1});
  const letters = named('Ostrel white taxi lettering and checker band');
  // The plain pass must come first: both passes change the same materials, and nothing takes a
  // polygon offset back.
  tuneMapVehicle(car(red, letters), false, null);
  expect(red.emissiveIntensity).toBe(1);
  expect(letters.polygonOffset).toBe(false);
  tuneMapVehicle(car(red, letters), true, null);
  expect(red.emissiveIntensity).toBe(1.25);
  expect(letters.polygonOffset).toBe(true);
});

test('lamps shine at night and hardly by day', () => {
  const white = named('White LED lamps');
  const cool = named('Ioniq restrained cool-white LED lamps', {emissiveIntensity: 3.2});
  const setLamps = vehicleLampTheme(car(white, cool));
  setLamps(0);
  expect([white, cool].map(lamp => lamp.emissiveIntensity)).toEqual([0.72, 3.2]);
  setLamps(1);
  // White lamps have fixed strengths, 0.72 - 0.58; the cool ones lose four fifths of their own,
  // 3.2 - 2.56.
  expect(white.emissiveIntensity).toBeCloseTo(0.14);
  expect(cool.emissiveIntensity).toBeCloseTo(0.64);
});
