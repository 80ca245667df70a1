/**
 * A car as the city draws it many times over. Its x runs to the car's right, y to its REAR, z up, in metres, so that it
 * stands in the map's own frame when it heads north.
 */
export interface FleetMesh {
  /** `CITY_CAR_VERTEX_FLOATS` for each vertex: place, normal, colour as displayed, how much it reflects. */
  readonly vertices: Float32Array;
  readonly indices: Uint16Array;
}

export const CITY_CAR_VERTEX_FLOATS = 10;

/** Stands for every car that has no model of its own. */
export const FLEET_MODEL = '/models/passenger-hyundai-ioniq.glb';
