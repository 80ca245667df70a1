/* The light's colours: the brand's lime, the pickup's teal and the route's blue, with three steps between each two. */

type Colour = readonly [red: number, green: number, blue: number];

export type Theme = 'day' | 'night';

export const PALETTES: Record<Theme, readonly [Colour, Colour, Colour]> = {
  night: [
    [148, 194, 56],
    [57, 211, 195],
    [57, 143, 255],
  ],
  day: [
    [98, 150, 20],
    [16, 150, 140],
    [36, 104, 214],
  ],
};

export const HUES = 6;
export const SIZES = 5;

const between = (from: Colour, to: Colour, part: number) =>
  from.map((channel, i) => Math.round(channel * (1 - part) + (to[i] ?? 0) * part));

/** A fill for every hue and size of a dot, the sizes of one hue in a row; larger dots are denser. */
export function fillTexts(theme: Theme): string[] {
  const palette = PALETTES[theme];
  return Array.from({length: HUES * SIZES}, (_, i) => {
    const place = (2 * Math.floor(i / SIZES)) / (HUES - 1);
    const from = Math.floor(place);
    const colour = between(palette[from] ?? palette[2], palette[from + 1] ?? palette[2], place - from);
    return `rgba(${colour},${(0.12 + (0.7 * ((i % SIZES) + 1)) / SIZES).toFixed(3)})`;
  });
}
