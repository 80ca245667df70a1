/*
 * Turns a word into a distance field that is negative inside its strokes, ready for cutting
 * letters out of a surface. Letters are polylines on a field one high; `text` lines them up once,
 * and the function it returns measures the distance to the nearest piece.
 */
import {at, clamp, type Point2} from './curves.ts';

/**
 * Angles are in degrees. The 24 chords are 15° each on a full circle, and `to` below `from` runs
 * clockwise.
 */
const arc = (cu: number, cv: number, ru: number, rv: number, from: number, to: number): Point2[] =>
  Array.from({length: 25}, (_, step) => {
    const angle = ((from + ((to - from) * step) / 24) * Math.PI) / 180;
    return [cu + ru * Math.cos(angle), cv + rv * Math.sin(angle)];
  });

/** Letters as strokes on a field one high; the number is the letter's width. */
const LETTERS: Record<string, {width: number; strokes: Point2[][]}> = {
  А: {
    width: 0.72,
    strokes: [
      [
        [0, 0],
        [0.36, 1],
        [0.72, 0],
      ],
      [
        [0.13, 0.32],
        [0.59, 0.32],
      ],
    ],
  },
  Е: {
    width: 0.54,
    strokes: [
      [
        [0.54, 1],
        [0, 1],
        [0, 0],
        [0.54, 0],
      ],
      [
        [0, 0.51],
        [0.46, 0.51],
      ],
    ],
  },
  И: {
    width: 0.64,
    strokes: [
      [
        [0, 1],
        [0, 0],
        [0.64, 1],
        [0.64, 0],
      ],
    ],
  },
  К: {
    width: 0.62,
    strokes: [
      [
        [0, 1],
        [0, 0],
      ],
      [
        [0.58, 1],
        [0, 0.42],
      ],
      [
        [0.2, 0.6],
        [0.62, 0],
      ],
    ],
  },
  Л: {
    width: 0.66,
    strokes: [
      [
        [0, 0],
        [0.1, 0.08],
        [0.18, 1],
        [0.66, 1],
        [0.66, 0],
      ],
    ],
  },
  О: {width: 0.78, strokes: [arc(0.39, 0.5, 0.39, 0.5, 0, 360)]},
  Р: {width: 0.58, strokes: [[[0, 0], [0, 1], [0.3, 1], ...arc(0.3, 0.72, 0.28, 0.28, 90, -90), [0, 0.44]]]},
  С: {width: 0.7, strokes: [arc(0.39, 0.5, 0.39, 0.5, 48, 312)]},
  Т: {
    width: 0.64,
    strokes: [
      [
        [0, 1],
        [0.64, 1],
      ],
      [
        [0.32, 1],
        [0.32, 0],
      ],
    ],
  },
};

/** Distance to a line of text that is `height` high and stands centred on u = 0 with its foot on v = 0. */
export function text(words: string, height: number, weight = 0.17): (u: number, v: number) => number {
  const gap = 0.3;
  // Leaves room for the stroke's thickness: at a weight of 0.17 centre lines run from 0.085 to
  // 0.915, so the inked letter fills 0 to 1.
  const inner = 1 - weight;
  const strokes: (readonly [Point2, Point2])[] = [];
  let pen = weight / 2;
  for (const letter of words) {
    const shape = LETTERS[letter];
    for (const stroke of shape?.strokes ?? []) {
      const points = stroke.map(([u, v]): Point2 => [pen + u * inner, weight / 2 + v * inner]);
      // The slice shifts the numbering by one, so `index` names the point before `point`.
      points.slice(1).forEach((point, index) => {
        strokes.push([at(points, index), point]);
      });
    }
    // A character without an entry, such as a space, draws nothing but still advances by 0.35.
    pen += (shape?.width ?? 0.35) * inner + gap;
  }
  // Drops the gap after the last letter: "ТАКСИ" becomes about 4.13 wide, or 256 mm at a height of
  // 0.062.
  const width = pen - gap + weight / 2;
  return (u, v) => {
    const [pu, pv] = [u / height + width / 2, v / height];
    let nearest = 10;
    for (const [[au, av], [bu, bv]] of strokes) {
      const [eu, ev] = [bu - au, bv - av];
      // A piece of no length would divide by zero; the 1 makes it count as a point.
      const t = clamp(((pu - au) * eu + (pv - av) * ev) / (eu * eu + ev * ev || 1), 0, 1);
      nearest = Math.min(nearest, Math.hypot(pu - au - eu * t, pv - av - ev * t));
    }
    return (nearest - weight / 2) * height;
  };
}
