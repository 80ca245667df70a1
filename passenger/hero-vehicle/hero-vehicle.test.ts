/*
 * Checks what tuning does to a car's materials, which it tells apart by name: paint is exchanged
 * for a physical material, while glass and headlamps get new settings. Small groups of boxes serve
 * as the car. Shader edits are checked by calling the compile hook on the library's own source, so
 * no renderer is needed.
 */
import {
  BoxGeometry,
  Float32BufferAttribute,
  Group,
  Mesh,
  MeshPhysicalMaterial,
  MeshStandardMaterial,
  Texture,
} from 'three';
import {expect, test, vi} from 'vitest';
import {tuneHeroVehicle} from './hero-vehicle.ts';

const authored = (name: string, values = {}) => new MeshStandardMaterial({name, ...values});
const PAINT = 'Ioniq taxi lime-green satin paint';

test('paint is finished once for all of its meshes and keeps its colour', () => {
  const paint = authored(PAINT, {color: '#86cc3a'});
  const released = vi.fn();
  paint.addEventListener('dispose', released);
  const studio = new Texture();
  // The same paint fills three slots, two of them in one mesh's array, so both forms of
  // mesh.material are covered.
  const doors = new Mesh(new BoxGeometry(), [paint, paint]);
  const bonnet = new Mesh(new BoxGeometry(), paint);
  const car = new Group().add(doors, bonnet);

  tuneHeroVehicle(car, studio);
  const finished = bonnet.material as unknown as MeshPhysicalMaterial;
  expect(finished).toBeInstanceOf(MeshPhysicalMaterial);
  expect(finished).toMatchObject({name: PAINT, clearcoat: 1, roughness: 0.29, envMapIntensity: 0.6, envMap: studio});
  // In three.js, copying a standard material resets the defines to STANDARD alone; without
  // PHYSICAL the shader would leave out the clearcoat.
  expect(finished.defines).toHaveProperty('PHYSICAL');
  expect(finished.color.getHexString()).toBe('86cc3a');
  expect(doors.material).toEqual([finished, finished]);
  // Three slots share the authored paint, yet it must be released just once, after its replacement
  // exists.
  expect(released).toHaveBeenCalledTimes(1);

  tuneHeroVehicle(car, new Texture());
  expect(bonnet.material).toBe(finished);
  // A second tuning with another studio must leave the finished paint alone, down to its first
  // reflection.
  expect(finished.envMap).toBe(studio);
});

test('only windows let the road behind them through', () => {
  const glass = new Mesh(new BoxGeometry(), authored('Ioniq transparent smoked windows', {transparent: true}));
  const paint = new Mesh(new BoxGeometry(), authored(PAINT));
  tuneHeroVehicle(new Group().add(glass, paint), null);
  // Glass that wrote depth could hide what is drawn behind it later; a single pass keeps three.js
  // from drawing double-sided glass twice.
  expect(glass.material).toMatchObject({depthWrite: false, forceSinglePass: true});
  expect(paint.material.depthWrite).toBe(true);
});

test('other surfaces stay as they are, but the headlamps shine', () => {
  const tyre = authored('Ioniq tyre rubber');
  const lamp = authored('Ioniq restrained cool-white LED lamps', {emissiveIntensity: 1});
  const car = new Group().add(new Mesh(new BoxGeometry(), tyre), new Mesh(new BoxGeometry(), lamp));
  tuneHeroVehicle(car, null);
  expect((car.children as Mesh[]).map(({material}) => material)).toEqual([tyre, lamp]);
  // Read from the authored lamp itself, so the brightness has to be changed in place and not on a
  // copy.
  expect(lamp.emissiveIntensity).toBe(3.2);
});

test('the cabin loses its gloss in the shader that the library builds', async () => {
  const {ShaderLib} = await import('three');
  const black = new Mesh(new BoxGeometry(), authored('Ioniq black panoramic roof and smoked glazing'));
  // A box has 24 vertices, four for each of its six faces, and the attribute holds one number for
  // each.
  black.geometry.setAttribute('_ostrel_cabin', new Float32BufferAttribute(new Float32Array(24), 1));
  tuneHeroVehicle(new Group().add(black), null);
  const {vertexShader, fragmentShader} = ShaderLib.physical;
  const shader = {vertexShader, fragmentShader};
  (black.material as unknown as MeshPhysicalMaterial).onBeforeCompile(shader as never, null as never);
  expect(shader.vertexShader).toContain('vCabin = clamp(');
  // A text replacement that finds no match changes nothing and raises no error, so each edit is
  // looked for in the result.
  for (const change of ['roughnessFactor = mix(', 'metalnessFactor *=', 'material.clearcoat *=']) {
    expect(shader.fragmentShader).toContain(change);
  }
});
