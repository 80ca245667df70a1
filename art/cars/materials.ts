/** What a surface of the passenger's cars is made of. The names are how the scenes find and finish them. */
export interface Finish {
  name: string;
  /** sRGB. */
  colour: string;
  roughness: number;
  metalness?: number;
  glow?: string;
  opacity?: number;
}

const finishes = {
  paint: {name: 'Ioniq taxi lime-green satin paint', colour: '#8fd843', roughness: 0.34},
  white: {name: 'Ioniq pearl-white bumpers and sills', colour: '#eceee8', roughness: 0.36},
  black: {name: 'Ioniq black panoramic roof and smoked glazing', colour: '#1a1f22', roughness: 0.18},
  glass: {name: 'Ioniq transparent smoked windows', colour: '#141b1e', roughness: 0.06, opacity: 0.62},
  lamp: {name: 'Ioniq restrained cool-white LED lamps', colour: '#e9f2f6', roughness: 0.3, glow: '#dcebf2'},
  tail: {name: 'Ioniq restrained ruby-red tail lamps', colour: '#8e0f1a', roughness: 0.25, glow: '#b3121f'},
  alloy: {name: 'Ioniq machined silver split-spoke alloy', colour: '#d3d7d9', roughness: 0.3, metalness: 0.7},
  trim: {name: 'Ioniq black window pillars and trim', colour: '#111314', roughness: 0.3},
  lettering: {
    name: 'Ostrel white taxi lettering and checker band',
    colour: '#f6f8f4',
    roughness: 0.5,
    glow: '#787b76', // reflective film, which can be read on the side in the shade
  },
  tyre: {name: 'Ioniq tyre rubber', colour: '#1f2022', roughness: 0.86},
  accent: {name: 'Ioniq blue lower-bumper accent', colour: '#2f6fb2', roughness: 0.4},
  recess: {name: 'Ioniq black grille recess', colour: '#0a0b0c', roughness: 0.6},
  doorTrim: {name: 'Ioniq rear door inner trim', colour: '#1d2021', roughness: 0.8},
} satisfies Record<string, Finish>;

export type Surface = keyof typeof finishes;
export const FINISHES: Record<Surface, Finish> = finishes;

/** The plain sedan that the sibling clients draw knows only five surfaces. */
export const PLAIN_FINISHES = {
  paint: {name: 'Silver satin paint', colour: '#cfd0d0', roughness: 0.38, metalness: 0.3},
  glass: {name: 'Smoked blue graphite glazing', colour: '#141617', roughness: 0.32},
  tyre: {name: 'Tyre rubber', colour: '#131415', roughness: 0.92},
  lamp: {name: 'White LED lamps', colour: '#f0f1ef', roughness: 0.3, glow: '#e1e8ec'},
  tail: {name: 'Red LED lamps', colour: '#b5232e', roughness: 0.3, glow: '#d31e2e'},
} satisfies Partial<Record<Surface, Finish>>;
