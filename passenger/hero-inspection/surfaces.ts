export type Category =
  | 'body'
  | 'bumper'
  | 'roof'
  | 'glass'
  | 'lettering'
  | 'alloy'
  | 'tyre'
  | 'lamp'
  | 'tail'
  | 'accent'
  | 'recess'
  | 'trim';

/** What a material's name says that its surface is; the first match counts. */
const NAMES: readonly (readonly [fragment: string, category: Category])[] = [
  ['lime-green', 'body'],
  ['pearl-white', 'bumper'],
  ['panoramic roof', 'roof'],
  ['transparent smoked', 'glass'],
  ['white taxi lettering', 'lettering'],
  ['split-spoke alloy', 'alloy'],
  ['tyre rubber', 'tyre'],
  ['cool-white LED', 'lamp'],
  ['ruby-red', 'tail'],
  ['blue lower-bumper', 'accent'],
  ['grille', 'recess'],
];

export const categoryOf = (name: string): Category =>
  NAMES.find(([fragment]) => name.includes(fragment))?.[1] ?? 'trim';

/** Colours at night and by day, and how the surface takes the light. */
type Surface = readonly [dark: string, light: string, roughness: number, metalness: number];
/** Colours and opacities of the lines along a surface's panels. */
type Contour = readonly [dark: string, light: string, darkOpacity: number, lightOpacity: number];

export interface Look {
  surfaces: Record<Category, Surface>;
  contours: Partial<Record<Category, Contour>>;
  clearcoat: number;
  /** The cabin shows behind the windows. */
  seeThrough: boolean;
  /** How much of the car's own colour a surface keeps, when the drawing is emphasised by 0 to 1. */
  authored(category: Category, emphasis: number): number;
}

const FINDER_AUTHORED: Partial<Record<Category, number>> = {body: 0.16, lettering: 0.25};

export const LOOKS: Record<'studio' | 'finder', Look> = {
  studio: {
    surfaces: {
      body: ['#5f8637', '#97b861', 0.3, 0.08],
      bumper: ['#b6c7bd', '#edf3ee', 0.33, 0.04],
      roof: ['#172221', '#263d35', 0.28, 0.14],
      glass: ['#102321', '#28443d', 0.22, 0.08],
      trim: ['#0a170f', '#425e4b', 0.7, 0],
      recess: ['#0b1710', '#3c5545', 0.68, 0.08],
      alloy: ['#708c7a', '#758f7e', 0.35, 0.48],
      tyre: ['#030906', '#18281e', 0.95, 0],
      lettering: ['#d4e8da', '#edf7f0', 0.7, 0],
      lamp: ['#d5f4de', '#f4fff7', 0.28, 0],
      tail: ['#668673', '#6f957a', 0.55, 0],
      accent: ['#456b50', '#7c9d87', 0.5, 0.04],
    },
    contours: {
      body: ['#b9f293', '#386c28', 0.72, 0.76],
      bumper: ['#d9f0e1', '#4c705b', 0.45, 0.56],
      roof: ['#e5f6eb', '#3f6a4c', 0.6, 0.68],
      glass: ['#d5f0de', '#315c3f', 0.74, 0.75],
    },
    clearcoat: 0.58,
    seeThrough: true,
    authored: (_, emphasis) => 1 - 0.72 * emphasis,
  },
  /** Seen from above and small: quiet surfaces, on which the lettering can be read in both lights. */
  finder: {
    surfaces: {
      body: ['#102319', '#b8cbbc', 0.38, 0.12],
      bumper: ['#637d6c', '#dce8df', 0.42, 0.06],
      roof: ['#08110d', '#91a99a', 0.25, 0.12],
      glass: ['#0a1813', '#a4bbad', 0.23, 0.08],
      trim: ['#07110b', '#35513e', 0.84, 0],
      recess: ['#07120b', '#46624e', 0.8, 0],
      alloy: ['#3c5a46', '#6c8976', 0.6, 0.18],
      tyre: ['#040a06', '#263d2d', 0.95, 0],
      lettering: ['#9bb9a3', '#294e36', 0.8, 0],
      lamp: ['#cceacb', '#ecfff0', 0.65, 0],
      tail: ['#426a4e', '#4b7559', 0.8, 0],
      accent: ['#244d31', '#6b8d76', 0.75, 0],
    },
    contours: {
      body: ['#9dc4a5', '#1d5c31', 0.55, 0.6],
      bumper: ['#cce0d2', '#2d5e3d', 0.42, 0.5],
      roof: ['#89ae96', '#2a593b', 0.48, 0.56],
      glass: ['#bad9c6', '#295c3c', 0.6, 0.62],
    },
    clearcoat: 0.24,
    seeThrough: false,
    authored: category => FINDER_AUTHORED[category] ?? 0.035,
  },
};
