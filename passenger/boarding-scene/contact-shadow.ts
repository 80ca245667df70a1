/*
 * Paints a soft shadow on a canvas that serves as a texture. The constructor paints at once with
 * preset axle rows, so there is a shadow before the axles are known; `standOn` then paints it anew
 * for the axles it is given.
 */
import {CanvasTexture, SRGBColorSpace} from 'three';
import type {VehicleAxles} from '../vehicle-extras/vehicle-extras.ts';

/** The picture covers so much road, metres; rows run from the car's tail to its nose, its middle in their middle. */
export const CONTACT_SIZE = {width: 3.1, length: 5.8};
const [COLUMNS, ROWS] = [192, 384];

/** Centre and half sizes in pixels. */
interface Mark {
  x: number;
  y: number;
  width: number;
  height: number;
  opacity: number;
}

/** The dark under a car, darkest where its tyres stand. */
export class ContactShadow extends CanvasTexture {
  readonly #context: CanvasRenderingContext2D | null;

  constructor(document: Document) {
    const canvas = document.createElement('canvas');
    canvas.width = COLUMNS;
    canvas.height = ROWS;
    super(canvas);
    this.colorSpace = SRGBColorSpace;
    this.#context = canvas.getContext('2d');
    this.#paint(100, 284);
  }

  standOn({front, rear}: VehicleAxles): void {
    // Turns metres from the car's middle into a row: 1.45 m is a quarter of 5.8, so 192 + 96 =
    // 288.
    const row = (station: number) => ROWS / 2 + (station / CONTACT_SIZE.length) * ROWS;
    this.#paint(row(rear), row(front));
    // Without this flag three.js would keep showing the picture it uploaded before.
    this.needsUpdate = true;
  }

  #paint(rearRow: number, frontRow: number): void {
    const context = this.#context;
    if (!context) return;
    context.clearRect(0, 0, COLUMNS, ROWS);
    const [x, y] = [COLUMNS / 2, ROWS / 2];
    const tyre = {width: 13, height: 22, opacity: 1};
    const marks: Mark[] = [
      {x, y, width: 65, height: 150, opacity: 0.58},
      {x, y, width: 47, height: 132, opacity: 0.87},
      ...[rearRow, frontRow].flatMap(row => [-54, 54].map(aside => ({x: x + aside, y: row, ...tyre}))),
    ];
    for (const mark of marks) {
      // The gradient is a circle of radius 1; the scale below stretches it into an ellipse of the
      // mark's half sizes. Overlapping marks add up, which makes the middle darker.
      const fade = context.createRadialGradient(0, 0, 0.05, 0, 0, 1);
      fade.addColorStop(0, `rgba(0,0,0,${mark.opacity})`);
      fade.addColorStop(0.52, `rgba(0,0,0,${mark.opacity * 0.82})`);
      fade.addColorStop(1, 'rgba(0,0,0,0)');
      context.save();
      context.translate(mark.x, mark.y);
      context.scale(mark.width, mark.height);
      context.fillStyle = fade;
      context.fillRect(-1, -1, 2, 2);
      context.restore();
    }
  }
}
