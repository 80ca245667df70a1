import {
  type Box3,
  CanvasTexture,
  DataTexture,
  DoubleSide,
  LinearFilter,
  Mesh,
  MeshBasicMaterial,
  PlaneGeometry,
  SRGBColorSpace,
} from 'three';
import type {VehicleAxles} from '../../vehicle-extras/vehicle-extras.ts';

/*
 * Two flat pictures in the plane on which the car stands: the shade under it, and the light of its lamps on the road.
 * Each is painted once, at most once more for a model of other measures, and then costs one draw.
 *
 * Their first row lies behind the car, their first column on its right (negative x).
 */

function flat(name: string, width: number, length: number, height: number, material: MeshBasicMaterial) {
  const mesh = new Mesh(new PlaneGeometry(width, length).rotateX(-Math.PI / 2), material);
  mesh.name = name;
  mesh.position.y = height;
  return mesh;
}

/** The map's mirrored axes may turn a plane's face away, and a road is nearly as deep as what lies on it. */
const ON_THE_ROAD = {
  side: DoubleSide,
  forceSinglePass: true,
  polygonOffset: true,
  polygonOffsetFactor: -1,
  polygonOffsetUnits: -1,
} as const;

const SHADE = {width: 128, height: 256};

export function contactShadow(passenger = false, ownVehicle = false) {
  const [width, length] = passenger ? [2.55, 5.3] : [2.8, 5.8];
  const canvas = document.createElement('canvas');
  canvas.width = SHADE.width;
  canvas.height = SHADE.height;
  const context = canvas.getContext('2d');
  const texture = new CanvasTexture(canvas);

  function blob(x: number, y: number, across: number, along: number, strength: number) {
    if (!context) return;
    const gradient = context.createRadialGradient(0, 0, 0.12, 0, 0, 1);
    gradient.addColorStop(0, `rgba(0,0,0,${strength})`);
    gradient.addColorStop(0.5, `rgba(0,0,0,${0.6 * strength})`);
    gradient.addColorStop(1, 'rgba(0,0,0,0)');
    context.save();
    context.translate(x, y);
    context.scale(across, along);
    context.fillStyle = gradient;
    context.fillRect(-1, -1, 2, 2);
    context.restore();
  }

  function draw(rearRow: number, frontRow: number) {
    if (!context) return;
    context.clearRect(0, 0, SHADE.width, SHADE.height);
    blob(64, 128, 59, 123, 0.36);
    blob(64, 128, 40, 91, 0.52);
    for (const x of [26, 102]) {
      for (const row of [rearRow, frontRow]) blob(x, row, 12, 20, 0.64);
    }
    if (!ownVehicle) return;
    context.beginPath();
    context.ellipse(64, 128, 60, 123, 0, 0, 2 * Math.PI);
    context.lineWidth = 2;
    context.strokeStyle = 'rgba(205,249,236,.78)';
    context.stroke();
  }

  draw(63, 193);
  const material = new MeshBasicMaterial({
    map: texture,
    transparent: true,
    depthWrite: false,
    toneMapped: false,
    ...(passenger && ON_THE_ROAD),
  });
  return {
    texture,
    mesh: flat('Contact shadow', width, length, 0.015, material),
    /** Puts the tyres' shade under the axles of a model that brings its own. */
    fitAxles(axles: VehicleAxles | null) {
      if (!axles) return;
      const row = (station: number) => SHADE.height / 2 + (station / length) * SHADE.height;
      draw(row(axles.rear), row(axles.front));
      texture.needsUpdate = true;
    },
  };
}

/** How far before and behind the usual car's middle its lamps begin to light the road, metres. */
export const LAMP_SPILL_FRONT = 2.27;
export const LAMP_SPILL_REAR = 2.29;
const USUAL_BUMPER = 2.235;

const SPILL = {columns: 192, rows: 384, width: 6.4, length: 15.6, middle: 2.1};
/** Bytes of a pixel without its opacity, lowest first: red, green, blue. */
const WHITE = 218 | (226 << 8) | (230 << 16);
const RED = 190 | (26 << 8) | (34 << 16);

/** Two lamps that shine on one row of the picture. */
interface RowLight {
  rgb: number;
  strength: number;
  /** How far each stands from the middle, and how wide its light is, metres. */
  place: number;
  spread: number;
  falloff: number;
}

const ramp = (value: number, from: number, to: number) => Math.min(1, Math.max(0, (value - from) / (to - from)));

function beams(ahead: number): RowLight {
  const fade = ramp(ahead, 0, 0.1) * (1 - ramp(ahead, 4.6, 7));
  const [place, spread] = [0.47 + 0.035 * ahead, 0.34 + 0.16 * ahead];
  return {rgb: WHITE, strength: 0.34 * Math.exp(-ahead / 4) * fade, place, spread, falloff: 2.1};
}

function tailLamps(behind: number): RowLight {
  const fade = ramp(behind, 0, 0.06) * (1 - ramp(behind, 0.95, 1.65));
  return {
    rgb: RED,
    strength: 0.3 * Math.exp(-behind / 0.85) * fade,
    place: 0.48,
    spread: 0.27 + 0.14 * behind,
    falloff: 2,
  };
}

/** The light of dipped beams and tail lamps that begin at `front` and `rear`: a word of sRGB and opacity for a pixel. */
export function paintLampSpill(front: number, rear: number, pixels = new Uint32Array(SPILL.columns * SPILL.rows)) {
  const {columns, rows, width, length, middle} = SPILL;
  pixels.fill(WHITE);
  for (let row = 0; row < rows; row++) {
    const z = ((row + 0.5) / rows - 0.5) * length + middle;
    const ahead = z - front;
    const behind = -z - rear;
    const light = ahead > 0 && ahead < 7 ? beams(ahead) : behind > 0 && behind < 1.65 ? tailLamps(behind) : null;
    if (!light) continue;
    const {rgb, strength, place, spread, falloff} = light;
    for (let column = 0; column < columns / 2; column++) {
      const x = ((column + 0.5) / columns - 0.5) * width;
      const near = Math.exp(-falloff * ((x + place) / spread) ** 2);
      const far = Math.exp(-falloff * ((x - place) / spread) ** 2);
      const opacity = Math.round(255 * Math.min(0.34, strength * (near + far)));
      const pixel = rgb | (opacity << 24);
      pixels[row * columns + column] = pixel;
      pixels[(row + 1) * columns - 1 - column] = pixel;
    }
  }
  return pixels;
}

export function lampGroundLight() {
  const pixels = paintLampSpill(LAMP_SPILL_FRONT, LAMP_SPILL_REAR);
  const texture = new DataTexture(new Uint8Array(pixels.buffer), SPILL.columns, SPILL.rows);
  texture.colorSpace = SRGBColorSpace;
  texture.minFilter = LinearFilter;
  texture.magFilter = LinearFilter;
  texture.flipY = true;
  texture.needsUpdate = true;

  const material = new MeshBasicMaterial({
    map: texture,
    transparent: true,
    depthWrite: false,
    toneMapped: false,
    ...ON_THE_ROAD,
  });
  const mesh = flat('Ground lamp spill', SPILL.width, SPILL.length, 0.027, material);
  mesh.position.z = SPILL.middle;
  return {
    texture,
    mesh,
    /** Lets the light begin at the bumpers of this model, if it has the length of a car. */
    fitBumpers({min, max}: Pick<Box3, 'min' | 'max'>) {
      const bumpers = [max.z, -min.z];
      if (!bumpers.every(bumper => bumper > 1.8 && bumper < 2.8)) return;
      if (bumpers.every(bumper => Math.abs(bumper - USUAL_BUMPER) <= 0.0005)) return;
      const [nose, tail] = bumpers.map(bumper => bumper - USUAL_BUMPER) as [number, number];
      paintLampSpill(nose + LAMP_SPILL_FRONT, tail + LAMP_SPILL_REAR, pixels);
      texture.needsUpdate = true;
    },
  };
}
