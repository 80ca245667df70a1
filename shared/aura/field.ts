/*
 * Draws three wandering lights on a canvas, once as soft glows and once as a lattice of dots that
 * light up near them. `measure` lays out the dots and has them weighed, and `paint` prepares the
 * colours; both have to come before the first `draw`, which finds no dots or no fills otherwise.
 * `draw` then places the lights, stamps the glows, sorts the lit dots into chains and fills each
 * chain as one path. These steps share preallocated arrays and one clock that `age` moves on, so
 * the lights stand still between frames unless `age` is called.
 */
import {clamp, smoothUnit} from '../clamp.ts';
import {fillTexts, HUES, PALETTES, SIZES, type Theme} from './palette.ts';

/**
 * About half the square root of 3, which puts neighbouring dots equally far apart: with a spacing
 * of 20 px the rows lie 17.3 px apart.
 */
const ROW = 0.866; // of the spacing; the dots stand in triangles
const SPRITE = 96; // px
const MARGIN = 6; // px around what is kept clear
const FAINTEST = 0.045; // a dot below this intensity is not drawn
const RING_WIDTH = 392; // px², spread of a ring's edge
const DARK = 0.004;

/** Three lights that wander, by the angle and pace at which each sways; lengths in parts of the canvas. */
const HALO = [
  {x: 0.5, y: 0.5, swayX: 0.36, paceX: 0.31, fromX: 0, swayY: 0.3, paceY: 0.27, fromY: 0, radius: 0.3},
  {x: 0.5, y: 0.5, swayX: 0.38, paceX: 0.23, fromX: 2.1, swayY: 0.3, paceY: 0.33, fromY: 1.3, radius: 0.34},
  {x: 0.5, y: 0.5, swayX: 0.4, paceX: 0.19, fromX: 4.2, swayY: 0.32, paceY: 0.21, fromY: 3.1, radius: 0.32},
].map(blob => ({...blob, fromX: blob.fromX + Math.PI / 2})); // their x follows the cosine

/**
 * The centres lie just below the canvas and do not sway in height, so the light rises from the
 * lower edge.
 */
const HORIZON = [
  {x: 0.22, y: 1.04, swayX: 0.1, paceX: 0.29, fromX: 0, swayY: 0, paceY: 0, fromY: 0, radius: 0.46},
  {x: 0.52, y: 1.08, swayX: 0.12, paceX: 0.21, fromX: 1.7, swayY: 0, paceY: 0, fromY: 0, radius: 0.52},
  {x: 0.8, y: 1.04, swayX: 0.1, paceX: 0.25, fromX: 3.4, swayY: 0, paceY: 0, fromY: 0, radius: 0.44},
];

export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

interface FieldOptions {
  halo: boolean;
  /** px */
  spacing: number;
  maxDpr: number;
}

/** The lights, the rings and the lattice of dots that shows them. Nothing here is made anew while it is drawn. */
export function createField(
  canvas: HTMLCanvasElement,
  context: CanvasRenderingContext2D,
  {halo, spacing, maxDpr}: FieldOptions,
) {
  const paths = halo ? HALO : HORIZON;
  const sprites = paths.map(() => Object.assign(document.createElement('canvas'), {width: SPRITE, height: SPRITE}));
  const blobs = new Float64Array(9); // x, y, radius of each light in px
  // Room for three rings of five numbers; a gain of 0 marks a free place.
  const rings = new Float64Array(15); // x, y, radius, gain, speed of each ring
  const radii = Array.from({length: SIZES}, (_, i) =>
    Math.max(0.45, 0.3 * spacing * (0.22 + (0.78 * (i + 1)) / SIZES)),
  );
  // dots of one hue and size form a chain and are filled as one path
  const first = new Int32Array(HUES * SIZES);
  const latest = new Int32Array(HUES * SIZES);
  let dots = new Float32Array(0); // x, y
  let weights = new Float32Array(0);
  let next = new Int32Array(0);
  let fills: string[] = [];

  let width = 0;
  let height = 0;
  let ratio = 0;
  let time = 0;
  let clear: Box | null = null;
  // While `on`, the lights are on their way to x (px); while `held`, they stand there, whatever
  // the clock says.
  const pull = {on: false, held: false, x: 0, from: 0, duration: 0.45};
  const figures = {frames: 0, totalMs: 0, lastMs: 0, lit: 0, intensity: 0};

  /** Follows the canvas's box; false when it is as before. A canvas out of sight keeps what it has. */
  function measure(): boolean {
    const w = Math.round(canvas.clientWidth) || width || 1;
    const h = Math.round(canvas.clientHeight) || height || 1;
    const dpr = Math.min(maxDpr, devicePixelRatio || 1);
    if (w === width && h === height && dpr === ratio) return false;
    width = w;
    height = h;
    ratio = dpr;
    // Setting the size empties the canvas and resets its context, so a new frame has to be drawn
    // after a change.
    canvas.width = Math.round(w * dpr);
    canvas.height = Math.round(h * dpr);

    const places: number[] = [];
    for (let y = spacing / 2, odd = false; y < h; y += ROW * spacing, odd = !odd) {
      // Each second row is shifted by half a spacing: at 20 px the rows begin at x = 10, 20, 10
      // and so on.
      for (let x = odd ? spacing : spacing / 2; x < w; x += spacing) places.push(x, y);
    }
    dots = Float32Array.from(places);
    weights = new Float32Array(places.length / 2);
    next = new Int32Array(places.length / 2);
    weigh();
    return true;
  }

  /** How much of the light each dot may show: none at the edges, none where something must stay legible. */
  function weigh(): void {
    for (let i = 0; i < weights.length; i++) {
      const x = dots[2 * i] as number;
      const y = dots[2 * i + 1] as number;
      const covered =
        clear &&
        x >= clear.left - MARGIN &&
        x <= clear.right + MARGIN &&
        y >= clear.top - MARGIN &&
        y <= clear.bottom + MARGIN;
      // Full from 7 % of the width inwards: on 1000 px, a dot at x = 35 is half way and gets 0.5.
      const edge = smoothUnit(Math.min(x, width - x) / (0.07 * width));
      // Around a halo the weight falls from the centre to nothing at half the width or height;
      // over the horizon it grows from the top and is full at 62 % of the height.
      const reach = halo ? 1 - 2 * Math.hypot(x / width - 0.5, y / height - 0.5) : y / (0.62 * height);
      weights[i] = covered ? 0 : edge * smoothUnit(reach);
    }
  }

  function paint(theme: Theme): void {
    fills = fillTexts(theme);
    sprites.forEach((sprite, i) => {
      const brush = sprite.getContext('2d');
      if (!brush) return;
      const half = SPRITE / 2;
      const glow = brush.createRadialGradient(half, half, 0, half, half, half);
      const colour = PALETTES[theme][i];
      glow.addColorStop(0, `rgba(${colour},1)`);
      glow.addColorStop(0.45, `rgba(${colour},0.32)`);
      glow.addColorStop(1, `rgba(${colour},0)`);
      // The sprites are kept from theme to theme, and the new glow is partly transparent, so the
      // old one would shine through.
      brush.clearRect(0, 0, SPRITE, SPRITE);
      brush.fillStyle = glow;
      brush.fillRect(0, 0, SPRITE, SPRITE);
    });
  }

  // Works out where each light is at the present time and how large. A louder level widens all
  // three, from 0.55 to 1.3 of the base length; a pull draws them sideways to one x and shrinks
  // them to 30 %, while their height goes on swaying.
  function place(level: number): void {
    const unit = Math.max(width, 1.6 * height) * (0.55 + 0.75 * level);
    const pulled = pull.held ? 1 : pull.on ? smoothUnit((time - pull.from) / pull.duration) : 0;
    for (let i = 0; i < 3; i++) {
      const path = paths[i] as (typeof paths)[number];
      const x = (path.x + path.swayX * Math.sin(path.paceX * time + path.fromX)) * width;
      blobs[3 * i] = x + (pull.x - x) * pulled;
      blobs[3 * i + 1] = (path.y + path.swayY * Math.sin(path.paceY * time + path.fromY)) * height;
      blobs[3 * i + 2] = path.radius * unit * (1 - 0.7 * pulled);
    }
  }

  function wipe(): void {
    context.setTransform(1, 0, 0, 1, 0, 0);
    context.clearRect(0, 0, canvas.width, canvas.height);
  }

  function draw(level: number, surge: number, energy: number): void {
    const began = performance.now();
    wipe();
    figures.lit = 0;
    figures.intensity = 0;
    // Too dark to show or nothing to show it on: the canvas stays wiped, and the frame does not
    // count towards the average.
    if (energy < DARK || weights.length === 0) {
      figures.lastMs = performance.now() - began;
      return;
    }
    context.setTransform(ratio, 0, 0, ratio, 0, 0);
    const power = Math.min(1, energy);
    // With level 0.5, surge 0.2 and energy 1 this gives 0.5 + 0.13 = 0.63, and the dots below a
    // gain of 0.55 + 0.378 = 0.928.
    const lively = clamp(level + 0.65 * surge, 0, 1) * power;
    place(lively);

    // Overlapping glows add up instead of covering each other. The dots need the normal mode and
    // full alpha again, so both are put back after the loop.
    context.globalCompositeOperation = 'lighter';
    context.globalAlpha = clamp((0.2 + 0.34 * lively) * power * (1 + 0.7 * surge), 0, 1);
    for (let i = 0; i < 3; i++) {
      const side = 1.44 * (blobs[3 * i + 2] as number);
      const x = (blobs[3 * i] as number) - side / 2;
      context.drawImage(sprites[i] as HTMLCanvasElement, x, (blobs[3 * i + 1] as number) - side / 2, side, side);
    }
    context.globalCompositeOperation = 'source-over';
    context.globalAlpha = 1;

    sort(0.55 + 0.6 * lively, power);
    fill();
    figures.lastMs = performance.now() - began;
    figures.totalMs += figures.lastMs;
    figures.frames++;
  }

  /** Puts every lit dot into the chain of its hue and size. */
  function sort(gain: number, power: number): void {
    // `latest` and `next` need no such reset: within a pass, each entry is written before it is
    // read.
    first.fill(-1);
    let total = 0;
    for (let i = 0; i < weights.length; i++) {
      const weight = weights[i] as number;
      if (weight <= 0) continue;
      const x = dots[2 * i] as number;
      const y = dots[2 * i + 1] as number;
      let sum = 0;
      let mix = 0;
      for (let b = 0; b < 3; b++) {
        const dx = x - (blobs[3 * b] as number);
        const dy = y - (blobs[3 * b + 1] as number);
        const radius = blobs[3 * b + 2] as number;
        // Falls off softly with distance: 1 at the centre, about 0.29 at one radius.
        const light = Math.exp((-1.25 * (dx * dx + dy * dy)) / (radius * radius));
        sum += light;
        // Weighted by the light's index, so that mix / sum runs from 0 to 2 along the palette.
        mix += b * light;
      }
      let ring = 0;
      for (let r = 0; r < rings.length; r += 5) {
        const strength = rings[r + 3] as number;
        if (strength <= 0) continue;
        const dx = x - (rings[r] as number);
        const dy = y - (rings[r + 1] as number);
        const off = Math.sqrt(dx * dx + dy * dy) - (rings[r + 2] as number);
        ring += strength * Math.exp((-off * off) / RING_WIDTH);
      }
      const intensity = clamp(sum * gain + ring, 0, 1) * power * weight;
      total += intensity;
      // Far from every light the exponentials can underflow to 0, and the hue below would then be
      // 0 / 0, even if a ring reaches the dot.
      if (intensity < FAINTEST || sum === 0) continue;

      // Intensity 0.5 gives floor(2.5) = 2; intensity 1 would give 5, one past the last size,
      // hence the limit.
      const size = Math.min(SIZES - 1, Math.floor(SIZES * smoothUnit(intensity)));
      // A dot lit equally by the lights 1 and 2 has mix / sum = 1.5, which gives 3.75 and so hue
      // 4.
      const hue = Math.min(HUES - 1, Math.round(((HUES - 1) * mix) / (2 * sum)));
      // The same order as in `fillTexts`: hue 4 and size 2 share index 22 here and in `fills`.
      const chain = SIZES * hue + size;
      if (first[chain] === -1) first[chain] = i;
      else next[latest[chain] as number] = i;
      latest[chain] = i;
      // Ends the chain here; a link left from an earlier frame would lead on to dots that are not
      // in it.
      next[i] = -1;
      figures.lit++;
    }
    figures.intensity = total / weights.length;
  }

  // Walks each chain from its first dot to -1, so a frame needs at most one fill per hue and size,
  // however many dots are lit.
  function fill(): void {
    for (let chain = 0; chain < first.length; chain++) {
      let dot = first[chain] as number;
      if (dot === -1) continue;
      const radius = radii[chain % SIZES] as number;
      context.beginPath();
      for (; dot !== -1; dot = next[dot] as number) {
        const x = dots[2 * dot] as number;
        const y = dots[2 * dot + 1] as number;
        if (radius < 0.8) context.rect(x - radius, y - radius, 2 * radius, 2 * radius);
        else {
          // Without this move, `arc` would join each dot to the one before by a line.
          context.moveTo(x + radius, y);
          context.arc(x, y, radius, 0, 2 * Math.PI);
        }
      }
      context.fillStyle = fills[chain] as string;
      context.fill();
    }
  }

  /** Puts a ring into the faintest place. A negative speed lets it close. */
  function addRing(x: number, y: number, radius: number, gain: number, speed: number): void {
    // Spent rings have gain 0 and are taken first; with three still visible, the weakest gives
    // way.
    let place = 0;
    for (let r = 5; r < rings.length; r += 5) {
      if ((rings[r + 3] as number) < (rings[place + 3] as number)) place = r;
    }
    rings.set([x, y, radius, gain, speed], place);
  }

  // The length that ring sizes and speeds are measured by; it follows the canvas's size at the
  // time of the call.
  const unit = () => Math.max(width, 1.6 * height);

  return {
    measure,
    paint,
    draw,
    clear: wipe,

    get time() {
      return time;
    },
    get gathering() {
      return pull.on;
    },

    // The one place where the clock advances. Rings grow or close by their speed, and a spent one
    // is set to exactly 0, which frees its place.
    age(seconds: number): void {
      time += seconds;
      for (let r = 0; r < rings.length; r += 5) {
        let gain = rings[r + 3] as number;
        if (gain <= 0) continue;
        const speed = rings[r + 4] as number;
        const radius = (rings[r + 2] as number) + speed * seconds;
        // Per second an opening ring keeps 18 % of its gain and a closing one 50 %, however the
        // second is divided into frames.
        gain *= (speed < 0 ? 0.5 : 0.18) ** seconds;
        rings[r + 2] = radius;
        rings[r + 3] = gain < 0.02 || radius <= 0 ? 0 : gain;
      }
    },

    /** Nothing on its way any more. */
    calm(): void {
      // Gain 0 is enough to hide a ring. Lights that are already held stay held; `freeGather` lets
      // them go.
      for (let r = 0; r < rings.length; r += 5) rings[r + 3] = 0;
      pull.on = false;
    },

    ring(x: number, y: number, gain: number): void {
      // x and y come as parts of the canvas, 0 to 1, and are stored in px.
      addRing(x * width, y * height, 0.02 * unit(), gain, 0.42 * unit());
    },

    // Pulls the lights to x, a part of the width, within the given seconds. If they have arrived
    // already, they are held there at once; otherwise a ring closes on the lower edge and reaches
    // radius 0 after the same time.
    gather(x: number, seconds: number, arrived: boolean): void {
      Object.assign(pull, {on: !arrived, held: arrived, x: x * width, from: time, duration: seconds});
      if (!arrived) addRing(pull.x, height, 0.5 * unit(), 0.6, (-0.5 * unit()) / seconds);
    },
    holdGather(): void {
      pull.on = false;
      pull.held = true;
    },
    // The lights are back on their own paths with the next frame, without a transition.
    freeGather(): void {
      pull.on = false;
      pull.held = false;
    },

    keepClear(box: Box | null): void {
      // A box with a side that is not finite counts as none.
      clear = box && [box.left, box.top, box.right, box.bottom].every(Number.isFinite) ? box : null;
      weigh();
    },

    stats() {
      const {frames, totalMs, lastMs, lit, intensity} = figures;
      let ring = 0;
      for (let r = 0; r < rings.length; r += 5) {
        // Rings that close have a negative speed; the widest of them is reported, or 0 without
        // one.
        if ((rings[r + 3] as number) > 0 && (rings[r + 4] as number) < 0) ring = Math.max(ring, rings[r + 2] as number);
      }
      return {
        frames,
        averageMs: frames > 0 ? totalMs / frames : 0,
        lastMs,
        dots: weights.length,
        lit,
        intensity,
        gathering: pull.on,
        gathered: pull.held,
        ring,
      };
    },
  };
}
