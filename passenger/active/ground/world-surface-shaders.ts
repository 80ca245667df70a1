import {
  glslFloat,
  type MaterialTable,
  SCENE_LIGHT_FOG,
  SCENE_THEME_GLSL,
  SOFT_LIGHT_MATERIALS,
} from '../appearance/scene-theme.ts';
import {CITY_DEPTH_GLSL} from '../buildings/city-depth.ts';
import {MAPPED_SURFACES, mappedSurfaceToneGLSL, STONE_TONE_GLSL, walkwayToneGLSL} from '../roads/pavement.ts';
import {GRAPHITE_SATIN_GLSL, graphiteMaterials, SCENE_DIFFUSE_GLSL} from '../style/graphite-materials.ts';
import {
  ROAD_RELIEF_DEPTH_GLSL,
  ROAD_RELIEF_GLSL,
  ROAD_RELIEF_PASSES,
  ROAD_RELIEF_TIERS,
  roadReliefVertexGLSL,
} from './pavement-relief.ts';
import {SURFACE} from './surface-features.ts';
import {ROAD_RELIEF_CAP, ROAD_RELIEF_SCALE} from './surface-mesh.ts';

/** What `reliefDepth.w` says of a draw. */
export const RELIEF_MODE = {
  shade: 0, // by the key of ownership
  keys: 1, // only write them
  paint: 2, // by the painting order
  paintKeys: 3,
  layer: 4, // the kerb over the asphalt that lies there
  band: 5, // by the painting order, within the kerb's bands
} as const;

export function worldSurfaceVertexShader(look: SurfaceLook): string {
  return `#version 300 es
precision highp float;
precision highp int;
layout(location = 0) in vec3 position;
layout(location = 1) in float material;
layout(location = 2) in vec4 edge;
uniform mat4 matrix;
uniform float reliefDraw;
uniform float reliefInstance;
uniform float themeWeight;
flat out int surface;
flat out vec3 surfaceBase;
flat out vec4 surfaceFinish; // two of the diffuse light, satin roughness, coat
flat out int paintIndex;
flat out ivec3 relief; // pass, tier, style
flat out vec4 ribbon; // half width, expansion, cap, tie between tiles
out vec4 rimAndBand;
out vec3 worldPosition;
${roadReliefVertexGLSL(ROAD_RELIEF_SCALE, ROAD_RELIEF_CAP)}
${SCENE_DIFFUSE_GLSL}
${surfaceMaterialGLSL(look)}
const int PASSES[7] = int[7](${ROAD_RELIEF_PASSES.join(', ')});
const int TIERS[7] = int[7](${ROAD_RELIEF_TIERS.join(', ')});

void main() {
  setSurfaceMaterial(int(material));
  paintIndex = gl_VertexID / 3;
  int drawn = reliefDraw > 0.5 ? gl_InstanceID + int(reliefInstance + 0.5) : 6;
  float side = drawn == 1 || drawn == 3 ? -1.0 : 1.0;
  int style;
  float halfWidth, capped, grow, band;
  vec2 rim;
  vec2 placed = roadReliefPlace(position.xy, edge, PASSES[drawn], side, style, halfWidth, capped, rim, grow, band);
  relief = ivec3(PASSES[drawn], TIERS[drawn], style);
  ribbon = vec4(halfWidth, grow, capped, step(0.25, fract(material)));
  rimAndBand = vec4(rim, band, 0.0);
  worldPosition = vec3(placed, position.z);
  gl_Position = matrix * vec4(worldPosition, 1.0);
}
`;
}

export interface SurfaceLook {
  /** Kerbs, mapped grounds in colours of their own, and water that mirrors the sky. */
  relief: boolean;
  /** The renderer's city goes on around the coat, which fades at its border. */
  regional: boolean;
  operationalDriver: boolean;
}

function materialArrays(name: string, table: MaterialTable): string {
  const surfaces = table.slice(0, SURFACE.path + 1);
  const list = (type: string, values: (item: (typeof surfaces)[number]) => readonly number[]) =>
    `${type}[${surfaces.length}](${surfaces.map(item => `${type}(${values(item).map(glslFloat).join(', ')})`).join(', ')})`;
  return `const vec3 ${name}_COLOR[${surfaces.length}] = ${list('vec3', ({color}) => color)};
const vec3 ${name}_FINISH[${surfaces.length}] = ${list('vec3', item => [item.roughness, item.satinRoughness, item.coat])};`;
}

/**
 * What a surface is made of at the present theme. It is the same all over a triangle, and looking it up for every pixel
 * would cost more than all its light.
 */
function surfaceMaterialGLSL({relief, operationalDriver}: SurfaceLook): string {
  const {grass, woodland, park, pedestrian_area: square} = MAPPED_SURFACES;
  const lightPath = SOFT_LIGHT_MATERIALS[SURFACE.path]?.color ?? [0, 0, 0];
  const stoneTone = `if (stone) base += ${STONE_TONE_GLSL};`;
  const tones = `${mappedSurfaceToneGLSL()}
  if (stone && surface != ${SURFACE.path}) base += ${STONE_TONE_GLSL};
  ${walkwayToneGLSL(lightPath)}`;
  return `${materialArrays('NIGHT', graphiteMaterials(operationalDriver))}
${materialArrays('DAY', SOFT_LIGHT_MATERIALS)}
void setSurfaceMaterial(int code) {
  bool stone = code >= 16;
  int surfaceMaterial = stone ? code - 16 : code;
  surface = surfaceMaterial;
  if (surface == ${grass} || surface == ${woodland} || surface == ${park}) surface = ${SURFACE.park};
  if (surface == ${square}) surface = ${SURFACE.built};
  vec3 base = themeWeight >= 1.0 ? DAY_COLOR[surface] : mix(NIGHT_COLOR[surface], DAY_COLOR[surface], themeWeight);
  vec3 finish = mix(NIGHT_FINISH[surface], DAY_FINISH[surface], themeWeight);
  surfaceFinish = vec4(sceneThemeDiffuseAB(finish.x), finish.yz);
  ${relief ? tones : stoneTone}
  surfaceBase = base;
}
`;
}

export function worldSurfaceFragmentShader({relief, regional}: SurfaceLook): string {
  const when = (condition: boolean, text: string) => (condition ? text : '');
  return `#version 300 es
precision highp float;
precision highp int;
flat in int surface;
flat in vec3 surfaceBase;
flat in vec4 surfaceFinish;
flat in int paintIndex;
flat in ivec3 relief;
flat in vec4 ribbon;
in vec4 rimAndBand;
in vec3 worldPosition;
uniform vec3 eye;
uniform vec3 light;
uniform vec4 cityView;
uniform float detailWeight;
uniform float reliefDraw;
${when(regional, 'uniform vec4 coverageBounds; // west, north, east, south')}
out vec4 fragColor;
${CITY_DEPTH_GLSL}
${SCENE_THEME_GLSL}
${SCENE_DIFFUSE_GLSL}
${GRAPHITE_SATIN_GLSL}
${ROAD_RELIEF_GLSL}
${when(relief, ROAD_RELIEF_DEPTH_GLSL)}

vec3 surfaceColor(vec3 view) {
  vec3 up = vec3(0.0, 0.0, 1.0);
  vec3 color = sceneThemeShade(surfaceBase, up, light, view, surfaceFinish.xy)
    + graphiteSatin(up, light, view, surfaceFinish.z, surfaceFinish.w);
  ${when(
    relief,
    `if (surface == ${SURFACE.water}) {
    vec3 sky = mix(vec3(0.092, 0.118, 0.152), vec3(${SCENE_LIGHT_FOG.map(glslFloat).join(', ')}), themeWeight);
    float mirrored = 0.02 + 0.98 * pow(1.0 - clamp(view.z, 0.0, 1.0), 5.0);
    color = mix(color, sky, min(0.85, mirrored));
  }`,
  )}
  return color;
}

void main() {
  int pass = relief.x;
  int style = relief.z;
  float halfWidth = ribbon.x;
  bool capped = ribbon.z > 0.5;
  vec2 rim = rimAndBand.xy;
  float edgeDistance = 0.0;
  float footprint = 0.0001;
  if (reliefDraw > 0.5) { // plain ground has no edge to be filtered
    bool onBand = !capped && (pass == 1 || pass == 2);
    edgeDistance = onBand ? rimAndBand.z : length(rim) * (halfWidth + ribbon.y) - halfWidth;
    footprint = max(fwidth(edgeDistance), 0.0001);
  }
  ${when(regional, 'vec2 feather = clamp(fwidth(worldPosition.xy) * 8.0, 0.001, 24.0);')}
  float gutter = roadReliefGutter(style, halfWidth);
  if (pass == 1 && (style == 0 || (capped && edgeDistance <= 0.0))) discard;
  if (pass == 2 && (style == 0 || gutter <= 0.0 || -edgeDistance > gutter + footprint)) discard;
  ${when(
    relief,
    `int mode = int(reliefDepth.w + 0.5);
  if (mode == ${RELIEF_MODE.band} && -edgeDistance > gutter + footprint) discard;
  if (mode == ${RELIEF_MODE.paint} || mode == ${RELIEF_MODE.paintKeys} || mode == ${RELIEF_MODE.band}) {
    gl_FragDepth = roadReliefPaintDepth(paintIndex);
  } else {
    gl_FragDepth = pass == 0 ? 1.0 : roadReliefDepth(relief.y, -edgeDistance, ribbon.w, ribbon.z);
  }
  if (mode == ${RELIEF_MODE.keys} || mode == ${RELIEF_MODE.paintKeys}) {
    fragColor = vec4(0.0);
    return;
  }`,
  )}

  vec3 towardsEye = eye - worldPosition;
  vec3 view = towardsEye / max(length(towardsEye), 0.00001);
  float alpha = detailWeight;
  float kept = 0.0; // share of what lies beneath
  vec3 color = vec3(0.0);
  if (pass == 1) {
    if (style == 3) {
      alpha *= pathEdgeShade(edgeDistance, footprint);
    } else {
      vec4 casing = roadKerbCasing(edgeDistance, footprint, style, light, view);
      color = casing.rgb;
      alpha *= casing.a;
    }
  } else if (pass == 2) {
    vec4 kerb = roadGutterLayer(-edgeDistance, footprint, rim, gutter, light, view);
    ${when(relief, `if (mode == ${RELIEF_MODE.layer}) kept = kerb.a;`)}
    color = kept > 0.0 ? kerb.rgb : surfaceColor(view) * kerb.a + kerb.rgb;
  } else {
    color = surfaceColor(view);
  }
  ${when(
    regional,
    `vec2 margin = min(worldPosition.xy - coverageBounds.xy, coverageBounds.zw - worldPosition.xy);
  vec2 inside = smoothstep(vec2(0.0), feather, margin);
  alpha *= min(inside.x, inside.y);`,
  )}
  vec3 shaded = sceneThemeDepthShade(color, worldPosition, eye, cityView);
  if (kept > 0.0) shaded -= kept * sceneThemeDepthShade(vec3(0.0), worldPosition, eye, cityView);
  fragColor = vec4(shaded * alpha, (1.0 - kept) * alpha);
}
`;
}
