import {type Material, type Mesh, MeshPhysicalMaterial, MeshStandardMaterial, type Object3D, type Texture} from 'three';

const LAMPS = 'Ioniq restrained cool-white LED lamps';
const GLOSS_BLACK = 'Ioniq black panoramic roof and smoked glazing';

interface Finish {
  metalness: number;
  roughness: number;
  clearcoat: number;
  clearcoatRoughness: number;
  envMapIntensity: number;
}

const finish = (
  metalness: number,
  roughness: number,
  clearcoat: number,
  clearcoatRoughness: number,
  envMapIntensity: number,
): Finish => ({metalness, roughness, clearcoat, clearcoatRoughness, envMapIntensity});

const FINISHES = new Map<string, Finish>([
  ['Ioniq taxi lime-green satin paint', finish(0.08, 0.29, 1, 0.065, 0.6)],
  ['Ioniq pearl-white bumpers and sills', finish(0.02, 0.3, 0.94, 0.08, 0.54)],
  [GLOSS_BLACK, finish(0.02, 0.12, 1, 0.055, 0.62)],
  ['Ioniq transparent smoked windows', finish(0, 0.075, 0.92, 0.0525, 0.7)],
]);

/**
 * Gives a freshly loaded car its clear-coated paint and glass, which reflect `environmentTexture`. The authored materials
 * are released; the finished ones belong to the model. Once per model: finished materials are left alone.
 */
export function tuneHeroVehicle(model: Object3D, environmentTexture: Texture | null): void {
  const finished = new Map<Material, Material>();

  function finishedMaterial(authored: Material, mesh: Mesh): Material {
    if (authored?.name === LAMPS && authored instanceof MeshStandardMaterial) authored.emissiveIntensity = 3.2;
    if (!authored || authored.userData['ostrelHeroFinish']) return authored;
    const known = finished.get(authored);
    if (known) return known;
    const values = FINISHES.get(authored.name);
    if (!values) return authored;

    const copy = new MeshPhysicalMaterial();
    const {defines} = copy;
    MeshStandardMaterial.prototype.copy.call(copy, authored as MeshStandardMaterial); // without the physical layers
    Object.assign(copy, values, {defines, envMap: environmentTexture});
    copy.userData['ostrelHeroFinish'] = true;
    if (authored.name === GLOSS_BLACK && mesh.geometry.hasAttribute('_ostrel_cabin')) preserveMatteCabin(copy);
    if (authored.transparent) {
      copy.depthWrite = false;
      copy.forceSinglePass = true;
    }
    finished.set(authored, copy);
    return copy;
  }

  model.traverse(object => {
    const mesh = object as Mesh;
    if (!mesh.isMesh) return;
    mesh.material = Array.isArray(mesh.material)
      ? mesh.material.map(material => finishedMaterial(material, mesh))
      : finishedMaterial(mesh.material, mesh);
  });
  for (const authored of finished.keys()) authored.dispose(); // its textures live on in the copy
}

/**
 * One black surface holds roof, glazing and the cabin behind the glass. Vertices marked as cabin render as cloth, without
 * gloss. A mesh without the mark is all exterior.
 */
export function preserveMatteCabin(material: MeshPhysicalMaterial): void {
  material.onBeforeCompile = shader => {
    shader.vertexShader = shader.vertexShader
      .replace('void main() {', 'attribute float _ostrel_cabin;\nvarying float vCabin;\nvoid main() {')
      .replace('#include <begin_vertex>', '#include <begin_vertex>\nvCabin = clamp(_ostrel_cabin, 0.0, 1.0);');
    shader.fragmentShader = shader.fragmentShader
      .replace('void main() {', 'varying float vCabin;\nvoid main() {')
      .replace(
        '#include <roughnessmap_fragment>',
        '#include <roughnessmap_fragment>\nroughnessFactor = mix(roughnessFactor, 0.78, vCabin);',
      )
      .replace('#include <metalnessmap_fragment>', '#include <metalnessmap_fragment>\nmetalnessFactor *= 1.0 - vCabin;')
      .replace(
        '#include <lights_physical_fragment>',
        '#include <lights_physical_fragment>\n#ifdef USE_CLEARCOAT\nmaterial.clearcoat *= 1.0 - vCabin;\n#endif',
      );
  };
  material.customProgramCacheKey = () => 'ostrel-matte-cabin-1';
}
