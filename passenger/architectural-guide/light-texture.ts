import {DataTexture, LinearFilter, SRGBColorSpace} from 'three';
import {unit} from '../../shared/clamp.ts';

const [WIDTH, HEIGHT] = [48, 96];

interface Light {
  colour: readonly [red: number, green: number, blue: number];
  /** At a place in the picture, both from 0 to 1. */
  alpha(u: number, v: number): number;
}

/** 1 at the edge of an ellipse that fills the picture. */
const radius = (u: number, v: number) => Math.hypot(2 * u - 1, 2 * v - 1);

const LIGHTS = {
  /** The ground that is lit at all. */
  ground: {colour: [255, 255, 255], alpha: (u, v) => 1 - unit((radius(u, v) - 0.42) / 0.55)},
  /** The shadow in which a car stands. */
  contact: {colour: [0, 0, 0], alpha: (u, v) => 0.7 * Math.max(0, 1 - radius(u, v)) ** 1.5},
  /** The pool before its headlamps, 6.4 m wide; its first row lies 10 m ahead. */
  lamps: {
    colour: [225, 245, 230],
    alpha(u, v) {
      const ahead = 10 * (1 - v);
      const lateral = 6.4 * (u - 0.5);
      const spread = 0.33 + 0.21 * ahead;
      const beam = 0.35 * Math.exp((-2 * lateral ** 2) / spread ** 2) * Math.exp(-ahead / 4.3);
      return beam * unit(ahead / 0.3) * unit((10 - ahead) / 2);
    },
  },
} satisfies Record<string, Light>;

export function lightTexture(kind: keyof typeof LIGHTS): DataTexture {
  const {colour, alpha}: Light = LIGHTS[kind];
  const pixels = new Uint8Array(WIDTH * HEIGHT * 4);
  for (let row = 0; row < HEIGHT; row++) {
    for (let column = 0; column < WIDTH; column++) {
      const value = alpha((column + 0.5) / WIDTH, (row + 0.5) / HEIGHT);
      pixels.set([...colour, Math.round(255 * value)], (row * WIDTH + column) * 4);
    }
  }
  const texture = new DataTexture(pixels, WIDTH, HEIGHT);
  texture.colorSpace = SRGBColorSpace;
  texture.minFilter = LinearFilter;
  texture.magFilter = LinearFilter;
  texture.needsUpdate = true;
  return texture;
}
