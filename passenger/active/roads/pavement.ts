import {glslFloat, type Rgb} from '../appearance/scene-theme.ts';

/*
 * What streets are paved with, in the shaders' terms. Their statements overwrite `base` and read `themeWeight`,
 * `surfaceMaterial` (without the stone mark), `surface` (the material whose light it takes) and `stone`.
 */

type Properties = Readonly<Record<string, unknown>> | null | undefined;

/** The surfaces of a way that count as stone paving. */
export const STONE_PAVING_TYPES = Object.freeze(['sett', 'cobblestone', 'unhewn_cobblestone', 'paving_stones']);

export function isStonePaving(properties: Properties): boolean {
  return STONE_PAVING_TYPES.some(type => type === properties?.['surface']);
}

/** Added to a material's number where it is paved with stone; every plain number stays below it. */
export const STONE_SURFACE_OFFSET = 16;

const vec3 = (color: Rgb) => `vec3(${color.map(glslFloat).join(', ')})`;

/** A warm tint on top of a paved surface's own colour. */
export const STONE_TONE_GLSL = `mix(${vec3([0.012, 0.007, 0.001])}, ${vec3([0.016, 0.011, 0.004])}, themeWeight)`;

/** The number of a road's material: major, secondary, local. */
export function roadMaterial(properties: Readonly<Record<string, unknown>>): 1 | 2 | 3 {
  switch (properties['class']) {
    case 'motorway':
    case 'trunk':
    case 'primary':
      return 1;
    case 'secondary':
    case 'tertiary':
      return 2;
    default:
      return 3;
  }
}

/** Grounds that are lit as another material and have a colour of their own. */
export const MAPPED_SURFACES = Object.freeze({grass: 10, woodland: 11, pedestrian_area: 12, park: 13});

interface Tone {
  readonly dark: Rgb;
  readonly light: Rgb;
}

export const MAPPED_SURFACE_TONES: Readonly<Record<keyof typeof MAPPED_SURFACES, Tone>> = Object.freeze({
  // biome-ignore lint/suspicious/noApproximativeNumericConstant: a colour
  grass: {dark: [0.146, 0.194, 0.151], light: [0.693, 0.763, 0.653]},
  woodland: {dark: [0.083, 0.129, 0.1], light: [0.559, 0.648, 0.574]},
  pedestrian_area: {dark: [0.119, 0.116, 0.111], light: [0.745, 0.736, 0.715]},
  park: {dark: [0.117, 0.169, 0.138], light: [0.643, 0.725, 0.646]},
});

/** Footways by night: between the plain ground and a street's asphalt. */
export const PATH_PAVING_DARK: Rgb = Object.freeze([0.092, 0.092, 0.092] as const);

export const PROMENADE_STONE = Object.freeze<Tone>({dark: [0.198, 0.182, 0.153], light: [0.827, 0.799, 0.752]});

/** Ruins and excavations. */
export const ANCIENT_STONE = Object.freeze<Tone>({dark: [0.158, 0.146, 0.125], light: [0.776, 0.752, 0.712]});

export function mappedSurfaceToneGLSL(): string {
  return Object.entries(MAPPED_SURFACE_TONES)
    .map(([name, {dark, light}]) => {
      const id = MAPPED_SURFACES[name as keyof typeof MAPPED_SURFACES];
      return `if (surfaceMaterial == ${id}) base = mix(${vec3(dark)}, ${vec3(light)}, themeWeight);`;
    })
    .join('\n');
}

/** `lightPath` is the colour of plain footways by day. */
export function walkwayToneGLSL(lightPath: Rgb): string {
  // The light end is never mixed: by day a surface has exactly its own colour.
  const tone = ({dark, light}: Tone) => {
    const [night, day] = [dark, light].map(color => `vec3(${color.map(value => value.toFixed(3)).join(', ')})`);
    return `(themeWeight >= 1.0 ? ${day} : mix(${night}, ${day}, themeWeight))`;
  };
  return `if (stone && surface == 8) base = ${tone(ANCIENT_STONE)};
if (surface == 9) base = stone ? ${tone(PROMENADE_STONE)} : ${tone({dark: PATH_PAVING_DARK, light: lightPath})};`;
}
