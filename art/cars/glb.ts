import {Document, type GLTF, type Mesh as GltfMesh, type Material, type Node, NodeIO} from '@gltf-transform/core';
import {Color} from 'three';
import type {Point3} from './curves.ts';
import type {Finish, Surface} from './materials.ts';
import {type Mesh, thinned} from './mesh.ts';

/** A mesh of one surface; `inside` marks what is seen through the windows. */
export interface Part {
  surface: Surface;
  mesh: Mesh;
  inside?: boolean;
  /** The turned-in edge of a panel or the side of a recess. */
  edge?: boolean;
  /** Belongs to the taxi, not to the car. */
  livery?: boolean;
}

export interface Assembly {
  name: string;
  /** Where the assembly's own axes stand, from which its parts are measured. Wheels that are alike share their parts. */
  pivot: Point3;
  parts: Part[];
}

function linear(colour: string): [number, number, number] {
  const {r, g, b} = new Color(colour);
  return [r, g, b];
}

/**
 * How much coarser a car may be where a pixel covers 4 cm of it: metres. `shading` keeps reflections in their place, which
 * only gloss shows.
 */
const AFAR = {error: 0.015, shading: 0.01};
const AFAR_GLOSS = {error: 0.008, shading: 0.03};
const GLOSS: Surface[] = ['paint', 'white', 'black', 'glass'];

/**
 * The bytes of a car: fixed parts, then assemblies that readers turn. With `afar` a second scene holds the fixed parts
 * once more, as a small picture shows them: far fewer triangles between the same vertices.
 */
export async function glb(
  parts: Part[],
  assemblies: Assembly[],
  finishes: Partial<Record<Surface, Finish>>,
  extras: Record<string, unknown>,
  {afar = false} = {},
): Promise<Uint8Array> {
  const document = new Document();
  const buffer = document.createBuffer();
  const materials = new Map<Surface, Material>();

  function material(surface: Surface) {
    const known = materials.get(surface);
    if (known) return known;
    const finish = finishes[surface];
    if (!finish) throw new Error(`No finish for ${surface}`);
    const {name, colour, roughness, metalness = 0, glow, opacity = 1} = finish;
    const made = document
      .createMaterial(name)
      .setBaseColorFactor([...linear(colour), opacity])
      .setRoughnessFactor(roughness)
      .setMetallicFactor(metalness);
    if (glow) made.setEmissiveFactor(linear(glow));
    if (opacity < 1) made.setAlphaMode('BLEND');
    materials.set(surface, made);
    return made;
  }

  const accessor = (type: GLTF.AccessorType, array: Float32Array | Uint16Array | Uint32Array) =>
    document.createAccessor().setType(type).setArray(array).setBuffer(buffer);

  function fill(mesh: GltfMesh, surface: Surface, own: Part[]) {
    const points: number[] = [];
    const normals: number[] = [];
    const cabin: number[] = [];
    const indices: number[] = [];
    for (const part of own) {
      const first = points.length / 3;
      for (const point of part.mesh.points) points.push(...point);
      for (const normal of part.mesh.normals) normals.push(...normal);
      for (const _ of part.mesh.points) cabin.push(part.inside ? 1 : 0);
      for (const face of part.mesh.faces) indices.push(...face.map(index => index + first));
    }
    const primitive = document
      .createPrimitive()
      .setMaterial(material(surface))
      .setIndices(accessor('SCALAR', points.length / 3 > 65_535 ? new Uint32Array(indices) : new Uint16Array(indices)))
      .setAttribute('POSITION', accessor('VEC3', new Float32Array(points)))
      .setAttribute('NORMAL', accessor('VEC3', new Float32Array(normals)));
    if (surface === 'black') primitive.setAttribute('_OSTREL_CABIN', accessor('SCALAR', new Float32Array(cabin)));
    mesh.addPrimitive(primitive);
  }

  async function addFarScene() {
    const far = document.createNode('Car from afar');
    for (const [surface, mesh] of shaped('Body', parts)) {
      const [near] = mesh.listPrimitives();
      const [indices, positions, normals] = [
        near?.getIndices(),
        near?.getAttribute('POSITION'),
        near?.getAttribute('NORMAL'),
      ];
      if (!near || !indices || !positions || !normals) continue;
      const coarse = await thinned(
        new Uint32Array(indices.getArray() ?? []),
        {positions: new Float32Array(positions.getArray() ?? []), normals: new Float32Array(normals.getArray() ?? [])},
        GLOSS.includes(surface) ? AFAR_GLOSS : AFAR,
      );
      if (coarse.length === 0) continue;
      const primitive = near
        .clone()
        .setIndices(accessor('SCALAR', indices.getArray() instanceof Uint16Array ? new Uint16Array(coarse) : coarse));
      const label = `Far ${surface}`;
      far.addChild(document.createNode(label).setMesh(document.createMesh(label).addPrimitive(primitive)));
    }
    document.createScene('Car from afar').addChild(far);
  }

  const shapes = new Map<Part[], Map<Surface, GltfMesh>>();

  function shaped(label: string, own: Part[]) {
    const known = shapes.get(own) ?? new Map<Surface, GltfMesh>();
    if (shapes.has(own)) return known;
    for (const surface of new Set(own.map(part => part.surface))) {
      const mesh = document.createMesh(`${label} ${surface}`);
      fill(
        mesh,
        surface,
        own.filter(part => part.surface === surface && part.mesh.faces.length > 0),
      );
      known.set(surface, mesh);
    }
    shapes.set(own, known);
    return known;
  }

  function hang(under: Node, label: string, own: Part[]) {
    for (const [surface, mesh] of shaped(label, own)) {
      under.addChild(document.createNode(`${label} ${surface}`).setMesh(mesh));
    }
  }

  const root = document.createNode('Car').setExtras(extras);
  document.getRoot().setDefaultScene(document.createScene('Car').addChild(root));
  hang(root, 'Body', parts);
  assemblies.forEach(({name, pivot, parts: own}, index) => {
    const node = document.createNode(name).setTranslation([pivot[0], pivot[1], pivot[2]]);
    root.addChild(node);
    hang(node, `Moving ${index + 1}`, own);
  });
  if (afar) await addFarScene();
  document.getRoot().getAsset().generator = 'art/cars.ts';
  return new NodeIO().writeBinary(document);
}

export const vertexCount = (parts: Part[]) => parts.reduce((sum, {mesh}) => sum + mesh.points.length, 0);
