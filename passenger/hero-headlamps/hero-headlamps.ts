/*
 * Finds the projector lenses on a loaded car and makes them shine, without altering the car's own
 * geometry. Creation walks the model once, cuts the lens triangles out of each glazing mesh and
 * hangs lit copies, with glow sprites if wanted, on that same mesh. Afterwards setOutput turns a
 * beam and a daylight level into brightness for lenses, sprites and lamp graphics. The glow
 * texture is shared by all halos, so it is released once, after the lamps, and dispose ends the
 * effect of later setOutput calls.
 */
import {
  AdditiveBlending,
  BufferGeometry,
  CanvasTexture,
  Color,
  Float32BufferAttribute,
  type Material,
  Mesh,
  MeshBasicMaterial,
  type MeshStandardMaterial,
  type Object3D,
  Sprite,
  SpriteMaterial,
  SRGBColorSpace,
  type Texture,
  Vector3,
} from 'three';
import {unit} from '../../shared/clamp.ts';
import {vehicleLampAnchors} from '../vehicle-extras/vehicle-extras.ts';

const LENS_HOST = 'Ioniq black panoramic roof and smoked glazing';
const LAMP_GRAPHICS = 'Ioniq restrained cool-white LED lamps';
/**
 * makeVehicleInspection puts this before the names of its materials. With it stripped, a drawn
 * copy and the loaded car are matched by the same two names.
 */
const RESTYLED = /^Ostrel inspection /;

type Point = readonly [x: number, y: number, z: number];

/** Middles of the usual car's projector lenses, metres, the one on the car's right first. */
export const HERO_LAMP_ANCHORS: readonly [Point, Point] = Object.freeze([
  Object.freeze<Point>([-0.809, 0.747, 1.875]),
  Object.freeze<Point>([0.809, 0.747, 1.875]),
] as const);

const LIFT = 0.0008; // metres by which a lit lens lies in front of the dark one
const AROUND_ANCHOR = 0.05; // metres
const HALO = {size: 0.14, ahead: 0.012}; // metres

export interface HeroHeadlamps {
  /** Lit lenses; normally two. */
  readonly count: number;
  /** Both from 0 to 1. By day the same beam seems weaker. */
  setOutput(beam?: number, daylight?: number): void;
  dispose(): void;
}

interface HeadlampOptions {
  /** Puts a soft glow on each lens. */
  halo?: boolean;
}

type Side = -1 | 1;

/**
 * Both objects are children of the glazing mesh and belong to this module, which must detach and
 * dispose them. The halo is null when no glow texture was made.
 */
interface Lamp {
  lens: Mesh<BufferGeometry, MeshBasicMaterial>;
  halo: Sprite | null;
}

/** Lights the two projector lenses of a loaded car and its white lamp graphics. `document` is only needed for halos. */
export function createHeroHeadlamps(
  model: Object3D,
  document: Document | null,
  {halo = true}: HeadlampOptions = {},
): HeroHeadlamps {
  const own = vehicleLampAnchors(model);
  const anchors = own ?? HERO_LAMP_ANCHORS;
  const anchorOf = (side: Side) => anchors[side < 0 ? 0 : 1];
  // Anchors from the model are matched within 5 cm on each axis; without them a fixed region at
  // the front decides. Multiplying x by the side folds both halves onto one test: -0.809 * -1 and
  // 0.809 * 1 both give 0.809, which passes 0.7. Coordinates are those of the host mesh, with no
  // world transform applied.
  const isLens = own
    ? (side: Side, at: Vector3) => at.toArray().every((value, axis) => near(value, anchorOf(side)[axis]))
    : (side: Side, {x, y, z}: Vector3) => x * side > 0.7 && y > 0.69 && y < 0.81 && z > 1.8;

  const hosts: Mesh[] = [];
  // A set, because several meshes may share one material.
  const graphics = new Set<MeshStandardMaterial>();
  // The walk only collects. Lenses are added to the hosts afterwards, so the tree does not change
  // while it is being traversed. Meshes with a list of materials are passed over.
  model.traverse(object => {
    const mesh = object as Mesh;
    if (!mesh.isMesh || !mesh.material || Array.isArray(mesh.material)) return;
    const name = mesh.material.name.replace(RESTYLED, '');
    if (name === LENS_HOST) hosts.push(mesh);
    if (name === LAMP_GRAPHICS) graphics.add(mesh.material as Material as MeshStandardMaterial);
  });

  const glow = halo && document ? haloTexture(document) : null;
  const lamps: Lamp[] = [];
  for (const host of hosts) {
    for (const side of [-1, 1] as const) {
      const corners = lensCorners(host.geometry, at => isLens(side, at));
      // A glazing mesh need not contain both lenses; a side without triangles gets neither lens
      // nor halo.
      if (!corners.length) continue;
      const lamp = {lens: litLens(corners), halo: glow && haloAt(anchorOf(side), glow)};
      host.add(lamp.lens);
      if (lamp.halo) host.add(lamp.halo);
      lamps.push(lamp);
    }
  }
  // With no lens found nothing will use the texture, so it goes at once. The check on lamps.length
  // in dispose keeps it from being released a second time.
  if (!lamps.length) glow?.dispose();

  let disposed = false;
  return {
    count: lamps.length,

    setOutput(beam = 1, daylight = 0) {
      if (disposed) return;
      const [a, d] = [unit(beam), unit(daylight)];
      // Full beam gives 6.6 at night and 4.6 by day; with the beam off 0.4 remains, so the
      // graphics still look faintly lit.
      for (const material of graphics) material.emissiveIntensity = 0.4 + a * (6.2 - 2 * d);
      for (const lamp of lamps) {
        // Equal channels replace the initial tint: 0.28 when off, 1 at full beam. Daylight has no
        // part in this.
        lamp.lens.material.color.setScalar(0.28 + 0.72 * a);
        // At full beam the opacity falls from 0.62 at night to 0.12 by day, and it is zero
        // whenever the beam is off.
        if (lamp.halo) lamp.halo.material.opacity = a * (0.62 - 0.5 * d);
      }
    },

    dispose() {
      if (disposed) return;
      disposed = true;
      // Materials in graphics belong to the model, so they are not disposed here.
      for (const lamp of lamps) {
        lamp.lens.removeFromParent();
        lamp.lens.geometry.dispose();
        lamp.lens.material.dispose();
        lamp.halo?.removeFromParent();
        lamp.halo?.material.dispose(); // all sprites share one geometry, which stays
      }
      if (lamps.length) glow?.dispose();
    },
  };
}

/**
 * A missing anchor coordinate becomes NaN, and any comparison with NaN is false, so such a point
 * matches no lens.
 */
const near = (value: number, anchor = Number.NaN) => Math.abs(value - anchor) < AROUND_ANCHOR;

/** The triangles whose three corners all belong to the lens, a little lifted off it. */
function lensCorners(geometry: BufferGeometry, belongs: (at: Vector3) => boolean): number[] {
  const position = geometry.getAttribute('position');
  const normal = geometry.hasAttribute('normal') ? geometry.getAttribute('normal') : null;
  const {index} = geometry;
  const taken: number[] = [];
  const corners = [new Vector3(), new Vector3(), new Vector3()];
  const up = new Vector3();
  // Works with and without an index. Corners left over after the last full triangle are ignored.
  const total = index ? index.count : position.count;
  for (let first = 0; first + 2 < total; first += 3) {
    const vertex = (corner: number) => (index ? index.getX(first + corner) : first + corner);
    // The test also loads the vectors: once all three corners pass, they hold the triangle's
    // positions for the step below. The first corner outside ends the test and drops the whole
    // triangle.
    if (!corners.every((at, corner) => belongs(at.fromBufferAttribute(position, vertex(corner))))) continue;
    corners.forEach((at, corner) => {
      // Moving along the normal keeps the copy from lying in the same plane as the glazing, where
      // the two would flicker. Without normals the corners stay where they are.
      if (normal) at.addScaledVector(up.fromBufferAttribute(normal, vertex(corner)), LIFT);
      taken.push(at.x, at.y, at.z);
    });
  }
  return taken;
}

function litLens(corners: number[]): Lamp['lens'] {
  // Every three numbers are one vertex and every three vertices one triangle, so no index is
  // needed; the basic material is unlit and needs no normals.
  const geometry = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(corners, 3));
  return new Mesh(geometry, new MeshBasicMaterial({color: new Color('#eefaff'), toneMapped: false}));
}

function haloAt([x, y, z]: Point, map: Texture): Sprite {
  const halo = new Sprite(
    new SpriteMaterial({
      map,
      color: '#f7fff7',
      opacity: 0.4,
      transparent: true,
      blending: AdditiveBlending,
      depthWrite: false,
      toneMapped: false,
    }),
  );
  // An anchor at z 1.875 puts the sprite at 1.887, clear of the lens.
  halo.position.set(x, y, z + HALO.ahead);
  halo.scale.set(HALO.size, HALO.size, 1);
  return halo;
}

function haloTexture(document: Document): Texture {
  const canvas = document.createElement('canvas');
  canvas.width = 64;
  canvas.height = 64;
  const context = canvas.getContext('2d');
  // Without a 2D context the canvas stays transparent and the halo adds no light.
  if (context) {
    const glow = context.createRadialGradient(32, 32, 0, 32, 32, 32);
    glow.addColorStop(0, 'rgba(249,255,250,1)');
    glow.addColorStop(0.13, 'rgba(240,250,242,.62)');
    glow.addColorStop(0.42, 'rgba(224,242,230,.10)');
    // The gradient reaches zero at radius 32, the edge of the canvas, so the square outline of the
    // sprite does not show.
    glow.addColorStop(1, 'rgba(224,242,230,0)');
    context.fillStyle = glow;
    context.fillRect(0, 0, 64, 64);
  }
  const texture = new CanvasTexture(canvas);
  texture.colorSpace = SRGBColorSpace;
  return texture;
}
