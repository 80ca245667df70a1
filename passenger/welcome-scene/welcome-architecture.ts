// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import {
  CatmullRomCurve3,
  Color,
  CylinderGeometry,
  Group,
  Mesh,
  MeshBasicMaterial,
  PlaneGeometry,
  RingGeometry,
  type Scene,
  ShaderMaterial,
  SphereGeometry,
  TubeGeometry,
  Vector3,
} from 'three';
import type {ViewPose} from './welcome-phase.ts';

const ACCENT = {dark: new Color('#b9ff91'), light: new Color('#20643a')};
/**
 * At or below this weight an object is left out of drawing altogether instead of being drawn fully
 * transparent.
 */
const UNSEEN = 0.001;

interface ArchitectureState {
  /** From 0 in the dark to 1 by day. */
  daylight: number;
  pose: Pick<ViewPose, 'pin' | 'route'>;
}

/** What is drawn around the car: a glow on the horizon, the pickup on the footway, and the way ahead. */
export function createWelcomeArchitecture(scene: Scene) {
  const horizon = createHorizon();
  const pin = createPin();
  const route = createRoute();
  scene.add(horizon, pin.group, route);

  // The weight fades an object in and the strength is its opacity at full weight: a pin at 0.5
  // gets 0.95 * 0.5 = 0.475.
  function show(object: Group | Mesh, material: MeshBasicMaterial, weight: number, strength: number, daylight: number) {
    material.color.lerpColors(ACCENT.dark, ACCENT.light, daylight);
    material.opacity = strength * weight;
    object.visible = weight > UNSEEN;
  }

  return {
    update({daylight, pose}: ArchitectureState): void {
      horizon.material.uniforms.uDaylight.value = daylight;
      show(pin.group, pin.material, pose.pin, 0.95, daylight);
      show(route, route.material, pose.route, 0.82, daylight);
    },
  };
}

type Horizon = Mesh<PlaneGeometry, ShaderMaterial & {uniforms: {uDaylight: {value: number}}}>;

/**
 * The plane's corners run from -1 to 1 and the vertex shader uses them as screen positions, so the
 * glow fills the picture wherever the camera stands.
 */
function createHorizon(): Horizon {
  const material = new ShaderMaterial({
    uniforms: {uDaylight: {value: 0}},
    vertexShader: /* glsl */ `
      varying vec2 vView;
      void main() {
        vView = uv;
        gl_Position = vec4(position.xy, 0.99999, 1.0);
      }`,
    fragmentShader: /* glsl */ `
      varying vec2 vView;
      uniform float uDaylight;
      void main() {
        float band = smoothstep(0.06, 0.36, vView.y) * (1.0 - smoothstep(0.38, 0.85, vView.y));
        float middle = 1.0 - smoothstep(0.18, 0.54, abs(vView.x - 0.5));
        vec3 night = mix(vec3(0.0024, 0.0031, 0.0027), vec3(0.14, 0.19, 0.145), band * middle);
        vec3 day = mix(vec3(0.84, 0.89, 0.85), vec3(0.67, 0.77, 0.69), 0.4 * band);
        gl_FragColor = vec4(mix(night, day, uDaylight), 1.0);
        #include <colorspace_fragment>
      }`,
    depthTest: false,
    depthWrite: false,
    toneMapped: false,
  }) as Horizon['material'];
  const horizon = new Mesh(new PlaneGeometry(2, 2), material);
  horizon.name = 'Illustrative dawn horizon';
  // Drawn before the rest and without touching the depth buffer, so everything else paints over
  // it.
  horizon.renderOrder = -100;
  // Culling goes by the plane's place in the world, which the shader ignores; it could drop the
  // horizon when the camera turns away.
  horizon.frustumCulled = false;
  return horizon;
}

/**
 * Each call makes a new material, because pin and route fade separately. Both stay invisible until
 * the first update.
 */
const glowing = () =>
  new MeshBasicMaterial({color: ACCENT.dark, transparent: true, opacity: 0, toneMapped: false, depthWrite: false});

function createPin(): {group: Group; material: MeshBasicMaterial} {
  // Shared by all three parts, so one change of colour or opacity reaches the whole pin.
  const material = glowing();
  const ring = new Mesh(new RingGeometry(0.22, 0.25, 48), material);
  // A ring is built upright; this lays it flat on the ground.
  ring.rotation.x = -Math.PI / 2;
  ring.position.y = 0.025;
  const stem = new Mesh(new CylinderGeometry(0.013, 0.013, 1.2, 8), material);
  // A cylinder is centred on its position, so 1.2 of height around 0.62 reaches from 0.02 to 1.22,
  // with its top inside the ball.
  stem.position.y = 0.62;
  const ball = new Mesh(new SphereGeometry(0.095, 16, 10), material);
  ball.position.y = 1.25;
  const group = new Group();
  group.name = 'Illustrated pickup point';
  group.position.set(-2.6, 0, 1.5);
  group.add(ring, stem, ball);
  return {group, material};
}

function createRoute(): Mesh<TubeGeometry, MeshBasicMaterial> {
  // Pairs of x and z: straight ahead at first, then bending towards positive x.
  const way = [
    [0, 2.4],
    [0, 6],
    [0.4, 10],
    [2, 13],
  ] as const;
  // The points are unevenly spaced, and the centripetal form keeps the curve from looping or
  // overshooting between them.
  const curve = new CatmullRomCurve3(
    way.map(([x, z]) => new Vector3(x, 0.025, z)),
    false,
    'centripetal',
  );
  const route = new Mesh(new TubeGeometry(curve, 48, 0.035, 6, false), glowing());
  route.name = 'Illustrative journey direction';
  return route;
}
