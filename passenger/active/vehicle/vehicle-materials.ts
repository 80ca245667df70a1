import {type Material, type Mesh, MeshStandardMaterial, type Object3D, type Texture} from 'three';

/** How strongly the studio shines on surfaces that have no environment of their own. */
export const PASSENGER_ENVIRONMENT_INTENSITY = 0.45;
export const PASSENGER_ALLOY_MATERIAL = 'Ioniq machined silver split-spoke alloy';
/** Metal shows nothing but its reflections, so with the scene's own strength it would be nearly black. */
export const PASSENGER_ALLOY_ENVIRONMENT = 1.4;

/** They lie a millimetre or two above the body, which a coarse depth buffer cannot tell apart. */
const THIN_LAYERS = ['Ostrel white taxi lettering and checker band', 'Ioniq black window pillars and trim'];

interface Tuning {
  color?: string;
  emissive?: string;
  roughness?: number;
  metalness?: number;
  envMapIntensity?: number;
  emissiveIntensity?: number;
}

const TYRE = {envMapIntensity: 0.1};
const WHITE_LAMP = {color: '#f0f1ef', emissive: '#e1e8ec'};

const PASSENGER_TUNING = new Map<string, Tuning>([
  ['Silver satin paint', {color: '#c3c6c7', roughness: 0.46, metalness: 0.42, envMapIntensity: 0.35}],
  ['Smoked blue graphite glazing', {color: '#090b0c', roughness: 0.44, envMapIntensity: 0.08}],
  ['Tyre rubber', TYRE],
  ['White LED lamps', {...WHITE_LAMP, emissiveIntensity: 0.72}],
  ['Red LED lamps', {color: '#b5232e', emissive: '#d31e2e', emissiveIntensity: 1.25}],
]);

const OPERATIONAL_TUNING = new Map<string, Tuning>([
  ['Silver satin paint', {color: '#cfd0d0', roughness: 0.38}],
  ['Smoked blue graphite glazing', {color: '#141617', roughness: 0.32, envMapIntensity: 0.22}],
  ['Tyre rubber', TYRE],
  ['White LED lamps', {...WHITE_LAMP, emissiveIntensity: 0.5}],
]);

/** Every material of a model, once. */
export function materialsOf(root: Object3D): Set<Material> {
  const found = new Set<Material>();
  root.traverse(object => {
    const {material} = object as Partial<Mesh>;
    for (const own of material ? [material].flat() : []) found.add(own);
  });
  return found;
}

export function tuneMaterial(material: MeshStandardMaterial, passenger: boolean): void {
  material.envMapIntensity = 0.45;
  if (passenger && THIN_LAYERS.includes(material.name)) {
    material.polygonOffset = true;
    material.polygonOffsetFactor = 0;
    material.polygonOffsetUnits = -1;
  }
  const {color, emissive, ...values} = (passenger ? PASSENGER_TUNING : OPERATIONAL_TUNING).get(material.name) ?? {};
  if (color) material.color.set(color);
  if (emissive) material.emissive.set(emissive);
  Object.assign(material, values);
}

/** Fits a loaded model's materials to a car of a finger's width on the map. */
export function tuneMapVehicle(model: Object3D, passenger: boolean, environment: Texture | null): void {
  for (const material of materialsOf(model)) {
    if (!(material instanceof MeshStandardMaterial)) continue;
    const {envMapIntensity} = material;
    tuneMaterial(material, passenger);
    if (!passenger) continue;
    if (material.userData['ostrelHeroFinish']) {
      // The finish is made for close-ups; so small, a narrow highlight would flicker from pixel to pixel.
      material.envMapIntensity = envMapIntensity;
      const coated = material as MeshStandardMaterial & {clearcoatRoughness: number};
      coated.clearcoatRoughness = Math.max(0.2, coated.clearcoatRoughness);
    }
    if (material.name === PASSENGER_ALLOY_MATERIAL && environment) {
      material.envMap = environment;
      material.envMapIntensity = PASSENGER_ALLOY_ENVIRONMENT;
    }
  }
}

/** How bright lamps are at night, and how much of it the day takes. */
const LAMPS = new Map<string, (authored: number) => [night: number, fade: number]>([
  ['White LED lamps', () => [0.72, 0.58]],
  ['Red LED lamps', () => [1.25, 1.03]],
  ['Ioniq restrained cool-white LED lamps', authored => [authored, 0.8 * authored]],
  ['Ioniq restrained ruby-red tail lamps', authored => [authored, 0.8 * authored]],
]);

/** Answers a setter that dims the model's lamps by the daylight, 0 to 1. */
export function vehicleLampTheme(model: Object3D): (daylight: number) => void {
  const lamps = [...materialsOf(model)].flatMap(material => {
    const strengths = LAMPS.get(material.name);
    if (!strengths || !(material instanceof MeshStandardMaterial)) return [];
    const {emissiveIntensity} = material;
    const [night, fade] = strengths(Number.isFinite(emissiveIntensity) ? emissiveIntensity : 1);
    return [{material, night, fade}];
  });
  return daylight => {
    for (const {material, night, fade} of lamps) material.emissiveIntensity = night - fade * daylight;
  };
}
