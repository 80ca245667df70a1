/*
 * Checks which surfaces cast a shadow, when the shadow map is asked for again, and that the shader
 * patch takes hold. A bare object takes the renderer's place, so the redraw flags are read
 * directly and nothing is rendered.
 */
import {
  BoxGeometry,
  DirectionalLight,
  Group,
  Mesh,
  MeshStandardMaterial,
  Scene,
  ShaderChunk,
  type WebGLRenderer,
} from 'three';
import {expect, test} from 'vitest';
import {castsShadow, createHeroShadows} from './hero-shadows.ts';
import {softenShadows} from './soft-edges.ts';

const surface = (name: string, values = {}) => new MeshStandardMaterial({name, ...values});

// The pillars match "trim", but "window" rules them out first, while the roof is accepted before
// its "glazing" is looked at. An opacity of 0.97 falls under the limit of 0.98.
test.each([
  ['Ioniq taxi lime-green satin paint', {}, true],
  ['Ioniq taxi lime-green satin paint', {opacity: 0.97}, false],
  ['Ioniq black panoramic roof and smoked glazing', {}, true],
  ['Ioniq black panoramic roof and smoked glazing', {transparent: true}, false],
  ['Ioniq black window pillars and trim', {}, false],
  ['Ioniq restrained ruby-red tail lamps', {}, false],
  ['Ostrel white taxi lettering and checker band', {}, false],
  ['Ioniq tyre rubber', {}, true],
  ['Something else', {}, false],
])('%s %j casts a shadow: %s', (name, values, casts) => {
  expect(castsShadow(surface(name, values))).toBe(casts);
});

test('the shadow follows the car, is drawn anew only when something moved, and leaves with the scene', () => {
  const renderer = {shadowMap: {needsUpdate: false}} as WebGLRenderer;
  const scene = new Scene();
  const key = new DirectionalLight();
  key.position.set(-4, 5, 2);
  const shadows = createHeroShadows(scene, renderer, key, {resolution: 2048});
  // 2048 is not an allowed size, so the hints of the machine decide: four cores or fewer give 512.
  expect([512, 1024]).toContain(shadows.resolution);

  const drawnFor = (state: Parameters<typeof shadows.update>[0]) => {
    renderer.shadowMap.needsUpdate = key.shadow.needsUpdate = false;
    shadows.update(state);
    return renderer.shadowMap.needsUpdate && key.shadow.needsUpdate;
  };
  // The remembered state starts as NaN, which equals nothing, so the first update draws whatever
  // its values are.
  expect(drawnFor({focus: 3, articulation: 0})).toBe(true);
  // Light and target both move by 3, from 2 and from 0, which keeps the direction of the light.
  expect([key.position.z, key.target.position.z]).toEqual([5, 3]);
  expect(drawnFor({focus: 3, articulation: 0, daylight: 1})).toBe(false);
  expect(shadows.receiver?.material.opacity).toBeCloseTo(0.19);
  expect(drawnFor({focus: 3, articulation: 0.2})).toBe(true);

  // The rubber alone would cast, but castShadow belongs to the whole mesh, so one lettering slot
  // switches it off.
  const door = new Mesh(new BoxGeometry(), [surface('Ioniq tyre rubber'), surface('Lettering')]);
  shadows.attach(new Group().add(door));
  expect(door.castShadow).toBe(false);

  shadows.dispose();
  expect(drawnFor({focus: 9})).toBe(false);
  expect(scene.children).not.toContain(shadows.receiver);
});

test('the grain of the library’s shadows is found and replaced', () => {
  // The previous test has already patched the shared chunk; a second call finds nothing to replace
  // and leaves it alone.
  softenShadows();
  const [, directional = ''] = ShaderChunk.shadowmap_pars_fragment.split('float getShadow(');
  expect(directional).toContain('shadow /= ');
  expect(directional.split('float getPointShadow(')[0]).not.toContain('interleavedGradientNoise');
});
