import {smoothUnit, unit} from '../../shared/clamp.ts';

/*
 * Pictures of the road, painted pixel by pixel. Columns run across the road towards the car's left, rows along it in the
 * direction of travel, both in metres from the middle of the car. The grain always comes out the same.
 */

export interface RoadPicture {
  width: number;
  height: number;
  /** Fills `width` x `height` pixels of four channels, which are rounded as they are stored. */
  paint(pixels: Uint8ClampedArray): void;
}

type Colour = [red: number, green: number, blue: number, alpha: number];

function picture(
  width: number,
  height: number,
  seed: number,
  colourAt: (column: number, row: number, grain: number) => Colour,
): RoadPicture {
  return {
    width,
    height,
    paint(pixels) {
      let state = seed;
      for (let row = 0; row < height; row++) {
        for (let column = 0; column < width; column++) {
          state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
          pixels.set(colourAt(column + 0.5, row + 0.5, (state >>> 24) / 255), (row * width + column) * 4);
        }
      }
    },
  };
}

const EDGE_LINE = 4.7;
const DIVIDER = {at: 1.85, length: 2.8}; // one dash in every tile

/** Nearly white, because the road's own colour darkens it. */
export const ASPHALT = picture(256, 384, 6831, (column, row, grain) => {
  const x = -2.15 + (column / 256) * 7.5;
  const z = (row / 384) * 9;
  const toEdge = Math.abs(x - EDGE_LINE);
  const toDivider = z < DIVIDER.length ? Math.abs(x - DIVIDER.at) : Number.POSITIVE_INFINITY;
  const paint = unit((0.045 - Math.min(toEdge, toDivider)) / 0.024);
  const stone = 218 + 4 * grain;
  const value = stone + (238 - stone) * paint;
  return [value, value + 1, value + 2, 255];
});

/** The beam on the kerb's side reaches further, so that it dazzles nobody who comes the other way. */
const BEAMS = [
  {side: -1, reach: 10.7},
  {side: 1, reach: 8.6},
];
const LAMPS_AT = 2.18;

export const HEADLIGHT_WASH = picture(192, 384, 2011, (column, row, grain) => {
  const x = (column / 192) * 7 - 3.5;
  const ahead = 1.9 + (row / 384) * 12 - LAMPS_AT;
  const distance = Math.max(0, ahead);
  let core = 0;
  let spill = 0;
  for (const {side, reach} of BEAMS) {
    const aside = Math.abs(x - side * (0.6 + 0.018 * distance));
    const width = 0.14 + 0.19 * distance;
    const onset = smoothUnit((ahead - 0.08) / 1.1);
    const fade = 1 - smoothUnit((ahead - reach + 1.4) / 2.2);
    const strength = onset * fade * (1 - 0.65 * smoothUnit((ahead - 1.8) / 8.5));
    core += Math.exp(-1.45 * (aside / width) ** 4) * strength;
    spill += Math.exp(-1.9 * (aside / (width + 0.28)) ** 2) * strength;
  }
  const white = smoothUnit(0.9 * core);
  const light = unit((1 - Math.exp(-1.35 * core)) * 0.48 + 0.045 * spill) * (0.9 + 0.1 * grain);
  return [221 + 22 * white, 236 + 14 * white, 225 + 19 * white, Math.round(255 * light)];
});
