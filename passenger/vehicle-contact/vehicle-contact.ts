import {Box3, CanvasTexture, type Mesh, type Object3D, Vector3} from 'three';
import {clamp} from '../../shared/clamp.ts';

/** The shadow under one tyre, in metres of the frame that the car stands in. */
export interface TyreContactSpot {
  readonly x: number;
  readonly z: number;
  readonly halfWidth: number;
  readonly halfLength: number;
}

/** What the picture of the shadow covers: metres of ground, across and along the car. */
export const CONTACT_FOOTPRINT = {width: 2.8, length: 5.4};
const PICTURE = {width: 128, height: 256};

const within = (value: number, least: number, most: number) => value >= least && value <= most;

/** Where a car that has been put in its place touches the ground: four spots, or none if they can't be told. */
export function vehicleInspectionContacts(model: Object3D): readonly TyreContactSpot[] {
  if (model?.isObject3D !== true) return [];
  model.updateWorldMatrix(true, true);
  const {parent} = model;
  const inFrame = (point: Vector3) => parent?.worldToLocal(point) ?? point;
  const centre = inFrame(new Box3().setFromObject(model).getCenter(new Vector3()));

  // rear right, rear left, front right, front left: +x is the car's left
  const tyres = Array.from({length: 4}, () => new Box3());
  const point = new Vector3();
  model.traverse(object => {
    const mesh = object as Mesh;
    const rubber = mesh.isMesh && [mesh.material].flat().some(material => /tyre rubber/i.test(material?.name ?? ''));
    const position = rubber ? mesh.geometry.getAttribute('position') : null;
    for (let vertex = 0; vertex < (position?.count ?? 0); vertex++) {
      if (position) inFrame(point.fromBufferAttribute(position, vertex).applyMatrix4(mesh.matrixWorld));
      if (!point.toArray().every(Number.isFinite)) continue;
      tyres[(point.x < centre.x ? 0 : 1) + (point.z < centre.z ? 0 : 2)]?.expandByPoint(point);
    }
  });

  const spots = tyres.flatMap(box => {
    const size = box.getSize(new Vector3());
    if (!within(size.x, 0.08, 0.5) || !within(size.y, 0.3, 0.9) || !within(size.z, 0.3, 0.9)) return [];
    const {x, z} = box.getCenter(point);
    const halfWidth = clamp(0.68 * size.x, 0.12, 0.22);
    return [Object.freeze({x, z, halfWidth, halfLength: clamp(0.38 * size.z, 0.18, 0.29)})];
  });
  return Object.freeze(spots.length === 4 ? spots : []);
}

/** The shadow that a car in soft light throws on its ground, painted once. */
export function vehicleInspectionContactTexture(
  document: Document,
  spots: readonly TyreContactSpot[] = [],
): CanvasTexture {
  const canvas = Object.assign(document.createElement('canvas'), PICTURE);
  const context = canvas.getContext('2d', {willReadFrequently: true}); // painted once and handed on: no work for the graphics card
  if (!context) throw new Error('Vehicle contact texture unavailable');

  function paint(brush: CanvasRenderingContext2D, {x, z, halfWidth, halfLength}: TyreContactSpot, dark: number) {
    const {width, length} = CONTACT_FOOTPRINT;
    brush.save();
    brush.translate((x / width + 0.5) * PICTURE.width, (z / length + 0.5) * PICTURE.height);
    brush.scale((halfWidth / width) * PICTURE.width, (halfLength / length) * PICTURE.height);
    const soft = brush.createRadialGradient(0, 0, 0.12, 0, 0, 1);
    soft.addColorStop(0, `rgba(0,0,0,${dark})`);
    soft.addColorStop(0.52, `rgba(0,0,0,${0.52 * dark})`);
    soft.addColorStop(1, 'rgba(0,0,0,0)');
    brush.fillStyle = soft;
    brush.fillRect(-1, -1, 2, 2);
    brush.restore();
  }

  paint(context, {x: 0, z: 0, halfWidth: 1.18, halfLength: 2.36}, 0.25);
  paint(context, {x: 0, z: 0, halfWidth: 0.74, halfLength: 1.68}, 0.48);
  for (const spot of spots) paint(context, spot, 0.88);

  const texture = new CanvasTexture(canvas);
  texture.name = 'Ostrel authored tyre contacts';
  return texture;
}
