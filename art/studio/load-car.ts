/*
 * Turns a model's base64 text into a three.js group that can be lit and photographed. `loadCar`
 * parses the file and passes each mesh's material through `varnished`, which swaps some, chosen by
 * name, for clear-coated copies. A panoramic one also goes through `mattInside`, whose shader
 * patch takes the gloss off flagged vertices.
 */
import {type Group, type Material, Mesh, MeshPhysicalMaterial, MeshStandardMaterial} from 'three';
import {GLTFLoader} from 'three/examples/jsm/loaders/GLTFLoader.js';

/** Upholstery shares the roof's black surface, but not its gloss. */
function mattInside(material: MeshPhysicalMaterial) {
  material.onBeforeCompile = shader => {
    // The flag reaches the fragment shader as a varying: at 0 nothing changes, at 1 roughness
    // becomes 0.8 and the clear coat vanishes.
    shader.vertexShader = shader.vertexShader
      .replace('#include <common>', '#include <common>\nattribute float _ostrel_cabin; varying float inside;')
      .replace('#include <begin_vertex>', '#include <begin_vertex>\ninside = _ostrel_cabin;');
    shader.fragmentShader = shader.fragmentShader
      .replace('#include <common>', '#include <common>\nvarying float inside;')
      .replace(
        '#include <roughnessmap_fragment>',
        '#include <roughnessmap_fragment>\nroughnessFactor = mix(roughnessFactor, 0.8, inside);',
      )
      .replace(
        '#include <lights_physical_fragment>',
        '#include <lights_physical_fragment>\nmaterial.clearcoat *= 1.0 - inside;',
      );
  };
}

/** Paint and glass get the clear coat that a model file cannot carry. */
function varnished(material: Material): Material {
  const coat = /lime-green|pearl-white|panoramic|transparent/.test(material.name);
  if (!coat || !(material instanceof MeshStandardMaterial)) return material;
  const coated = new MeshPhysicalMaterial();
  // The physical class's own copy would read clear coat fields that a plain standard material
  // lacks.
  MeshStandardMaterial.prototype.copy.call(coated, material);
  coated.clearcoat = 1;
  coated.clearcoatRoughness = 0.05;
  // Glass writes no depth, so that what lies behind it can still be drawn later.
  coated.depthWrite = !material.transparent;
  if (material.name.includes('panoramic')) mattInside(coated);
  return coated;
}

/** A car from the base64 text of its file, ready to be photographed. */
export async function loadCar(model: string): Promise<Group> {
  const bytes = Uint8Array.from(atob(model), character => character.charCodeAt(0));
  const car = (await new GLTFLoader().parseAsync(bytes.buffer, '')).scene;
  car.traverse(part => {
    if (!(part instanceof Mesh)) return;
    part.material = varnished(part.material);
    // Glass would otherwise darken the cabin like solid metal.
    part.castShadow = !part.material.transparent;
    part.receiveShadow = true;
  });
  return car;
}
