import {Curve, Mesh, MeshBasicMaterial, TubeGeometry, Vector3} from 'three';
import {
  GUIDE_ROUTE_AHEAD,
  GUIDE_ROUTE_LENGTH,
  type GuideLayout,
  guideRoadPose,
  type RoadSample,
} from '../architectural-guide-motion/architectural-guide-motion.ts';

/** The part of a route that is seen: shares of its length, a little beyond both ends where all of it is. */
interface RouteWindow {
  start: {value: number};
  end: {value: number};
}

export type RouteMesh = Mesh<TubeGeometry, MeshBasicMaterial & {userData: {guideWindow: RouteWindow}}>;

/** Equal steps along it are equal distances, so that it need not be measured again to be cut evenly. */
abstract class MeasuredCurve extends Curve<Vector3> {
  override getUtoTmapping(share: number): number {
    return share;
  }
}

/** The way of the drive, and straight on beyond its end. */
class DriveCurve extends MeasuredCurve {
  override getPoint(share: number, point = new Vector3()): Vector3 {
    const distance = share * (GUIDE_ROUTE_LENGTH + GUIDE_ROUTE_AHEAD);
    const {x, z} = guideRoadPose(distance);
    return point.set(x, 0.059, z + Math.max(0, distance - GUIDE_ROUTE_LENGTH));
  }
}

class RouteCurve extends MeasuredCurve {
  /** How far along the route each of its points lies. */
  private readonly passed = [0];

  constructor(private readonly points: readonly RoadSample[]) {
    super();
    for (const [index, {x, z}] of points.entries()) {
      const from = points[index - 1];
      if (from) this.passed.push((this.passed.at(-1) ?? 0) + Math.hypot(x - from.x, z - from.z));
    }
  }

  override getPoint(share: number, point = new Vector3()): Vector3 {
    const distance = Math.min(1, Math.max(0, share)) * (this.passed.at(-1) ?? 0);
    const reached = this.passed.findIndex((passed, index) => index > 0 && passed >= distance);
    const next = reached < 0 ? this.points.length - 1 : reached;
    const [from, to] = [this.points[next - 1], this.points[next]];
    const [before = 0, after = 0] = [this.passed[next - 1], this.passed[next]];
    if (!from || !to) return point.set(0, 0.055, 0);
    const part = after > before ? (distance - before) / (after - before) : 0;
    return point.set(from.x + (to.x - from.x) * part, 0.055, from.z + (to.z - from.z) * part);
  }
}

/** Shows a part of a line with soft ends. Moving the window changes two numbers, never the line. */
export function routeMaterial(color: string, opacity = 1) {
  const guideWindow: RouteWindow = {start: {value: -0.04}, end: {value: 1.04}};
  const material = new MeshBasicMaterial({color, opacity, transparent: true, depthWrite: false, toneMapped: false});
  material.userData = {guideWindow};
  material.onBeforeCompile = shader => {
    Object.assign(shader.uniforms, {uRouteStart: guideWindow.start, uRouteEnd: guideWindow.end});
    shader.vertexShader = shader.vertexShader
      .replace('void main() {', 'varying float vAlong;\nvoid main() {')
      .replace('#include <begin_vertex>', '#include <begin_vertex>\nvAlong = uv.x;');
    shader.fragmentShader = shader.fragmentShader
      .replace(
        'void main() {',
        'varying float vAlong;\nuniform float uRouteStart;\nuniform float uRouteEnd;\nvoid main() {',
      )
      .replace(
        '#include <opaque_fragment>',
        `diffuseColor.a *= smoothstep(uRouteStart - 0.018, uRouteStart + 0.008, vAlong)
          * (1.0 - smoothstep(uRouteEnd - 0.018, uRouteEnd + 0.008, vAlong));
        #include <opaque_fragment>`,
      );
  };
  material.customProgramCacheKey = () => 'ostrel-continuous-guide-route-v1';
  return material as RouteMesh['material'];
}

/** The route as a lit line in its glow and, where it is driven, the dim track that stays behind the car. */
export function makeRoute({context, route}: GuideLayout) {
  if (route.length === 0) return null;
  const curve = context === 'journey' ? new DriveCurve() : new RouteCurve(route);
  const pieces = context === 'journey' ? 192 : 64;
  const [thin, wide] = context === 'request' ? [0.1, 0.18] : [0.067, 0.12];
  const tube = (radius: number) => new TubeGeometry(curve, pieces, radius, 6);
  const line: RouteMesh = new Mesh(tube(thin), routeMaterial('#a8ff72'));
  line.name = 'Architectural guide selected route';
  const halo: RouteMesh = new Mesh(tube(wide), routeMaterial('#7ee848', 0.17));
  if (context === 'request') return {line, halo, track: null};

  const track = new Mesh(
    line.geometry.clone(),
    new MeshBasicMaterial({color: '#365639', opacity: 0.34, transparent: true, depthWrite: false, toneMapped: false}),
  );
  track.position.y = -0.012;
  return {line, halo, track};
}
