/** A height, width or set-back that changes along one axis of the car. */
export type Curve = (at: number) => number;
export type Point2 = readonly [number, number];
export type Point3 = readonly [number, number, number];

/** An element that the caller knows to be there. */
export function at<T>(list: ArrayLike<T>, index: number): T {
  const value = list[index];
  if (value === undefined) throw new RangeError(`Nothing at ${index}`);
  return value;
}

export const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));

/** 0 before `from`, 1 after `to`, without a kink at either end. */
export function smoothstep(value: number, from: number, to: number): number {
  const t = clamp((value - from) / (to - from), 0, 1);
  return t * t * t * (t * (t * 6 - 15) + 10);
}

function basis(points: readonly Point2[], t: number): Point2 {
  const last = points.length - 1;
  const knot = (index: number) => clamp(index - 3, 0, last - 2);
  const span = Math.min(last, Math.floor(t) + 3);
  const row: [number, number][] = [3, 2, 1, 0].map(back => [...at(points, span - back)]);
  for (let level = 1; level <= 3; level++) {
    for (let index = 3; index >= level; index--) {
      const low = knot(span - 3 + index);
      const weight = (t - low) / (knot(span + 1 + index - level) - low);
      const [from, to] = [at(row, index - 1), at(row, index)];
      row[index] = [from[0] + (to[0] - from[0]) * weight, from[1] + (to[1] - from[1]) * weight];
    }
  }
  return at(row, 3);
}

/**
 * The line that a draughtsman's spline takes along the points of its control polygon: it starts and ends in the outer
 * points, is pulled by the others without touching them, and its curvature has no steps, so reflections run smoothly.
 * The points are in rising order of their first number.
 */
export function curve(...points: Point2[]): Curve {
  const spans = points.length - 3;
  const from = at(points, 0)[0];
  const to = at(points, points.length - 1)[0];
  const steps = 400;
  const table = new Float64Array(steps + 1);
  let before = at(points, 0);
  let index = 0;
  for (let sample = 0; sample <= spans * 400; sample++) {
    const here = sample === spans * 400 ? at(points, points.length - 1) : basis(points, sample / 400);
    while (index <= steps && from + ((to - from) * index) / steps <= here[0] + 1e-12) {
      const along = from + ((to - from) * index) / steps;
      const share = here[0] > before[0] ? (along - before[0]) / (here[0] - before[0]) : 1;
      table[index++] = before[1] + (here[1] - before[1]) * share;
    }
    before = here;
  }
  const value = (position: number) => table[position] ?? 0;
  const slopes = [value(1) - value(0), value(steps) - value(steps - 1)] as const;
  return along => {
    const position = ((along - from) / (to - from)) * steps;
    if (position <= 0) return value(0) + position * slopes[0];
    if (position >= steps) return value(steps) + (position - steps) * slopes[1];
    const cell = Math.min(steps - 1, Math.floor(position));
    const t = position - cell;
    const [b, c] = [value(cell), value(cell + 1)];
    const a = cell > 0 ? value(cell - 1) : 2 * b - c;
    const d = cell < steps - 1 ? value(cell + 2) : 2 * c - b;
    return b + 0.5 * t * (c - a + t * (2 * a - 5 * b + 4 * c - d + t * (3 * (b - c) + d - a)));
  };
}

/** The larger of two, led over into each other along `width` with steady curvature. */
export function smoothMax(a: number, b: number, width: number): number {
  const near = Math.max(width - Math.abs(a - b), 0) / width;
  return Math.max(a, b) + (near * near * near * width) / 6;
}

export const smoothMin = (a: number, b: number, width: number) => -smoothMax(-a, -b, width);

/** Distance to the outline of a closed polygon, negative inside; `radius` rounds its corners. */
export function outline(points: readonly Point2[], radius = 0): (u: number, v: number) => number {
  const inner = radius > 0 ? inset(points, radius) : points;
  const edges = inner.map((from, index) => [from, at(inner, (index + 1) % inner.length)] as const);
  return (u, v) => {
    let nearest = Number.POSITIVE_INFINITY;
    let inside = false;
    for (const [[au, av], [bu, bv]] of edges) {
      const [eu, ev, pu, pv] = [bu - au, bv - av, u - au, v - av];
      const t = clamp((pu * eu + pv * ev) / (eu * eu + ev * ev), 0, 1);
      nearest = Math.min(nearest, (pu - eu * t) ** 2 + (pv - ev * t) ** 2);
      if (av > v !== bv > v && u < ((bu - au) * (v - av)) / (bv - av) + au) inside = !inside;
    }
    return (inside ? -1 : 1) * Math.sqrt(nearest) - radius;
  };
}

/** The polygon with every edge moved inwards. */
function inset(points: readonly Point2[], by: number): Point2[] {
  const area = points.reduce((sum, [u, v], index) => {
    const [nu, nv] = at(points, (index + 1) % points.length);
    return sum + u * nv - nu * v;
  }, 0);
  const turn = Math.sign(area);
  return points.map((here, index) => {
    const before = at(points, (index + points.length - 1) % points.length);
    const after = at(points, (index + 1) % points.length);
    const normal = ([au, av]: Point2, [bu, bv]: Point2): Point2 => {
      const length = Math.hypot(bu - au, bv - av);
      return [(-(bv - av) / length) * turn, ((bu - au) / length) * turn];
    };
    const [a, b] = [normal(before, here), normal(here, after)];
    const scale = by / Math.max(0.2, 1 + a[0] * b[0] + a[1] * b[1]);
    return [here[0] + (a[0] + b[0]) * scale, here[1] + (a[1] + b[1]) * scale];
  });
}
