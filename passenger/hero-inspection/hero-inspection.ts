/*
 * Turns a loaded car into a drawing of itself by cloning its object tree and then replacing every
 * geometry and material in the clone. Maps keyed by the source objects keep shared things shared,
 * and serve later as the list of what to release. Theme and emphasis are the only changing inputs:
 * each setter stores its value and recolours everything from fixed end colours, so the order of
 * calls does not matter. After dispose the setters no longer touch the materials.
 */
import {
  type BufferGeometry,
  Color,
  Group,
  LineBasicMaterial,
  LineSegments,
  type Material,
  type Mesh,
  MeshPhysicalMaterial,
  MeshStandardMaterial,
  type Object3D,
} from 'three';
import {preserveMatteCabin} from '../hero-vehicle/hero-vehicle.ts';
import {panelBoundaries} from './panel-boundaries.ts';
import {type Category, categoryOf, LOOKS, type Look} from './surfaces.ts';

/** Readers find a surface of the copy by what follows. */
const PREFIX = 'Ostrel inspection ';

/** Lines on the far side of the cabin are seen through its windows, not on them. */
const DRAWN = {lines: 2, windows: 3, windowLines: 4};

interface InspectionOptions {
  /** How much of a drawing the car is, 0 to 1. */
  architecture?: number;
  /**
   * The choice is fixed at creation; it selects the palette, the clearcoat and whether windows are
   * see-through.
   */
  presentation?: 'studio' | 'finder';
}

export interface VehicleInspection {
  group: Group;
  /** 0 at night, 1 by day. */
  applyTheme(weight?: number): void;
  setArchitecture(emphasis?: number): void;
  /**
   * Releases the copy's geometries, lines and materials and takes the group out of its parent.
   * Further calls do nothing.
   */
  dispose(): void;
}

/**
 * The three colours stay as they are and only the material's own colour is rewritten, so repeated
 * changes do not build up.
 */
interface Surface {
  material: MeshStandardMaterial;
  category: Category;
  authored: Color;
  dark: Color;
  light: Color;
}

interface Line {
  material: LineBasicMaterial;
  dark: Color;
  light: Color;
  opacity: readonly [dark: number, light: number];
}

/**
 * Limits a number to 0 to 1: 1.4 becomes 1 and -2 becomes 0. NaN and both infinities give the
 * fallback instead.
 */
const share = (value: number, otherwise: number) =>
  Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : otherwise;

/**
 * Draws a loaded car as an architect would: the very same body in a few quiet colours, with lines along its panels. The
 * copy shares nothing with the car that it was made from, which may be released at once.
 */
export function makeVehicleInspection(
  root: Object3D,
  {architecture = 1, presentation = 'studio'}: InspectionOptions = {},
): VehicleInspection {
  if (root?.isObject3D !== true) throw new Error('An actual vehicle object is required.');
  const look: Look = presentation === 'finder' ? LOOKS.finder : LOOKS.studio;
  // Keyed by the source material, so meshes that shared one still do. Meshes without a material
  // share the entry for undefined, which is drawn as trim.
  const surfaces = new Map<Material | undefined, Surface>();
  const lines: Line[] = [];
  const geometries = new Map<BufferGeometry, BufferGeometry>();
  const contours: BufferGeometry[] = [];
  let theme = 0;
  let emphasis = share(architecture, 1);
  let disposed = false;

  function surfaceOf(source: Material | undefined): Surface {
    const known = surfaces.get(source);
    if (known) return known;
    const surface = makeSurface(source as MeshStandardMaterial | undefined, look);
    surfaces.set(source, surface);
    return surface;
  }

  // The cloned tree still points at the car's geometry and materials, so both must be replaced
  // here; otherwise disposing of either car would affect the other.
  function draw(mesh: Mesh): void {
    const {geometry: source, material} = mesh;
    const owned = geometries.get(source) ?? source.clone();
    geometries.set(source, owned);
    mesh.geometry = owned;
    // Wrapping and flattening treats a single material and a list alike. The mesh gets back the
    // form it had, since a list goes with geometry groups.
    const restyled = [material].flat().map(surfaceOf);
    const materials = restyled.map(surface => surface.material);
    mesh.material = Array.isArray(material) ? materials : (materials[0] as Material);
    mesh.castShadow = false;
    mesh.receiveShadow = false;

    if (source.hasAttribute('_ostrel_cabin')) {
      for (const own of materials) {
        if (own instanceof MeshPhysicalMaterial && own.name.includes('black panoramic roof')) preserveMatteCabin(own);
      }
    }
    const category = restyled[0]?.category;
    // A mesh with several materials gets no lines, as its edges cannot be assigned to one
    // category.
    if (category && !Array.isArray(material)) outline(mesh, source, category);
  }

  function outline(mesh: Mesh, source: BufferGeometry, category: Category): void {
    const palette = look.contours[category];
    // Categories without a contour palette stop here, before the costly search for edges.
    const boundaries = palette && panelBoundaries(source);
    if (!boundaries) return;
    const [dark, light, ...opacity] = palette;
    const material = new LineBasicMaterial({
      color: dark,
      opacity: opacity[0],
      transparent: true,
      depthWrite: false,
      toneMapped: false,
    });
    const drawn = new LineSegments(boundaries, material);
    drawn.name = `${PREFIX}${category} panel boundaries`;
    drawn.renderOrder = DRAWN.lines;
    // See-through windows must be drawn after the other lines, or those in and behind the cabin
    // would not be tinted by them. Opaque windows need no such order.
    if (category === 'glass' && look.seeThrough) {
      mesh.renderOrder = DRAWN.windows;
      drawn.renderOrder = DRAWN.windowLines;
    }
    // As a child of the mesh, the line object follows it when a door or another part moves.
    mesh.add(drawn);
    contours.push(boundaries);
    lines.push({material, dark: new Color(dark), light: new Color(light), opacity});
  }

  function recolour(): void {
    if (disposed) return;
    for (const {material, category, authored, dark, light} of surfaces.values()) {
      // First the tone between night and day, then a step towards the car's own colour. A studio
      // surface at emphasis 0.5 keeps 1 - 0.36 = 0.64 of the latter.
      material.color.lerpColors(dark, light, theme).lerp(authored, look.authored(category, emphasis));
    }
    for (const {material, dark, light, opacity} of lines) {
      material.color.lerpColors(dark, light, theme);
      // For a studio body halfway to day the base is 0.74; emphasis 0.5 multiplies it by 0.56,
      // giving about 0.41. At emphasis 0 lines keep 12 per cent and so do not vanish.
      material.opacity = (opacity[0] + (opacity[1] - opacity[0]) * theme) * (0.12 + 0.88 * emphasis);
    }
  }

  const group = new Group();
  group.name = 'Ostrel vehicle inspection';
  group.add(root.clone());
  // Collected first, because draw adds children to the very tree that is being walked.
  const meshes: Mesh[] = [];
  group.traverse(object => (object as Mesh).isMesh && meshes.push(object as Mesh));
  for (const mesh of meshes) draw(mesh);
  // New surface materials have no colour of their own yet; this call sets it before the caller
  // sees the group.
  recolour();

  return {
    group,
    applyTheme(weight = 0) {
      theme = share(weight, 0);
      recolour();
    },
    setArchitecture(value = 1) {
      emphasis = share(value, 1);
      recolour();
    },
    dispose() {
      if (disposed) return;
      disposed = true;
      group.removeFromParent();
      // The map holds one clone per source geometry, so a clone used by many meshes is released
      // once.
      for (const owned of [...geometries.values(), ...contours]) owned.dispose();
      for (const {material} of [...surfaces.values(), ...lines]) material.dispose();
      group.clear();
    },
  };
}

function makeSurface(source: MeshStandardMaterial | undefined, look: Look): Surface {
  const name = source?.name ?? '';
  const category = categoryOf(name);
  const [dark, light, roughness, metalness] = look.surfaces[category];
  // The categories that have contour lines, which are body, bumper, roof and glass in both looks,
  // also get a clearcoat.
  const coated = category in look.contours;
  const material = coated
    ? new MeshPhysicalMaterial({clearcoat: look.clearcoat, clearcoatRoughness: category === 'roof' ? 0.19 : 0.23})
    : new MeshStandardMaterial();
  material.setValues({
    name: PREFIX + (name || 'surface'),
    roughness,
    metalness,
    side: source?.side ?? material.side,
    polygonOffset: true, // leaves room for the lines
    polygonOffsetFactor: 1,
    polygonOffsetUnits: 1,
  });
  // Without depth writing, the windows do not hide what is drawn after them.
  if (category === 'glass' && look.seeThrough)
    material.setValues({transparent: true, opacity: 0.86, depthWrite: false});
  // Lamps get a fixed glow whatever the car had. Other surfaces keep their emissive colour and
  // strength, but as a copy and without any texture.
  if (category === 'lamp') material.setValues({emissive: '#d5f4de', emissiveIntensity: 1.25});
  else if (source?.emissive) {
    material.setValues({emissive: source.emissive.clone(), emissiveIntensity: source.emissiveIntensity ?? 0});
  }
  return {
    material,
    category,
    authored: source?.color?.clone() ?? new Color(dark),
    dark: new Color(dark),
    light: new Color(light),
  };
}
