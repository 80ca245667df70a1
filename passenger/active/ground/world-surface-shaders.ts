/*
 * Builds the GLSL text of the programs that draw the ground. One vertex shader serves the parts:
 * it decodes the material code, looks up colour and finish, places the ribbon's corner and hands
 * the results on as flat values. For each part the fragment shader shares one head, whose inputs
 * must match those outputs by name and type or the program won't link. Keys end there, with a
 * depth alone, while the other parts paste their body into a common `main` that fades, shades by
 * distance and blends.
 */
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

/**
 * A program for each thing that a pass draws: surfaces in their material, keys of ownership, the casing outside a
 * street and the gutter inside. Every pixel pays for whatever a program can do, and the passes cover the screen often.
 */
export const SURFACE_PARTS = ['surface', 'keys', 'casing', 'gutter'] as const;
export type SurfacePart = (typeof SURFACE_PARTS)[number];

/**
 * These choices are settled while the text is made, so a different look means a different program.
 * The vertex shader reads `relief` and `operationalDriver`, the fragment shader `relief` and
 * `regional`.
 */
export interface SurfaceLook {
  /** Kerbs, mapped grounds in colours of their own, and water that mirrors the sky. */
  relief: boolean;
  /** The renderer's city goes on around the coat, which fades at its border. */
  regional: boolean;
  /**
   * Picks the night table only; the day colours are the same either way.
   */
  operationalDriver: boolean;
}

const when = (condition: boolean, text: string, otherwise = '') => (condition ? text : otherwise);

/**
 * The table is cut after `SURFACE.path`, so a larger code has no entry. That is why
 * `describeSurface` folds grass, woodland, park and square into park or built before it looks
 * anything up.
 */
function materialArrays(name: string, table: MaterialTable): string {
  const surfaces = table.slice(0, SURFACE.path + 1);
  const list = (type: string, values: (item: (typeof surfaces)[number]) => readonly number[]) =>
    `${type}[${surfaces.length}](${surfaces.map(item => `${type}(${values(item).map(glslFloat).join(', ')})`).join(', ')})`;
  // The order within FINISH matters: x becomes the two diffuse coefficients, while y and z pass on
  // as satin roughness and coat.
  return `const vec3 ${name}_COLOR[${surfaces.length}] = ${list('vec3', ({color}) => color)};
const vec3 ${name}_FINISH[${surfaces.length}] = ${list('vec3', item => [item.roughness, item.satinRoughness, item.coat])};`;
}

/** A triangle has one material, so its colour and finish are looked up here and not for every pixel. */
export function worldSurfaceVertexShader({relief, operationalDriver}: SurfaceLook): string {
  const {grass, woodland, park, pedestrian_area: square} = MAPPED_SURFACES;
  const lightPath = SOFT_LIGHT_MATERIALS[SURFACE.path]?.color ?? [0, 0, 0];
  // One float carries three facts: a `material` of 18.25 is stone because 18 is at least 16, has
  // material 2 (18 - 16), and its fraction of 0.25 sets the tie in `ribbon.w`. `reliefInstance`
  // shifts the instance number, so with 2 the first instance takes entry 2 of PASSES and TIERS;
  // the sum must stay within 0 to 6. Without `reliefDraw` entry 6 is used. `paintIndex` numbers
  // triangles only if each has three successive vertices of its own.
  return `#version 300 es
precision highp float;
precision highp int;
layout(location = 0) in vec3 position;
layout(location = 1) in float material;
layout(location = 2) in vec4 edge;
uniform mat4 matrix;
uniform float themeWeight;
uniform float reliefDraw;
uniform float reliefInstance;
flat out int paintIndex;
flat out ivec2 relief; // tier, style
flat out vec4 ribbon; // half width, expansion, cap, tie between tiles
flat out vec4 surfaceBase; // colour, and 1 for water
flat out vec4 surfaceFinish; // two diffuse coefficients, satin roughness, coat
out vec4 rimAndBand;
out vec3 worldPosition;
${SCENE_DIFFUSE_GLSL}
${materialArrays('NIGHT', graphiteMaterials(operationalDriver))}
${materialArrays('DAY', SOFT_LIGHT_MATERIALS)}
${roadReliefVertexGLSL(ROAD_RELIEF_SCALE, ROAD_RELIEF_CAP)}
const int PASSES[7] = int[7](${ROAD_RELIEF_PASSES.join(', ')});
const int TIERS[7] = int[7](${ROAD_RELIEF_TIERS.join(', ')});

void describeSurface(int code) {
  bool stone = code >= 16;
  int surfaceMaterial = stone ? code - 16 : code;
  int surface = surfaceMaterial;
  if (surface == ${grass} || surface == ${woodland} || surface == ${park}) surface = ${SURFACE.park};
  if (surface == ${square}) surface = ${SURFACE.built};
  vec3 base = themeWeight >= 1.0 ? DAY_COLOR[surface] : mix(NIGHT_COLOR[surface], DAY_COLOR[surface], themeWeight);
  vec3 finish = mix(NIGHT_FINISH[surface], DAY_FINISH[surface], themeWeight);
  ${when(
    relief,
    `${mappedSurfaceToneGLSL()}
  if (stone && surface != ${SURFACE.path}) base += ${STONE_TONE_GLSL};
  ${walkwayToneGLSL(lightPath)}`,
    `if (stone) base += ${STONE_TONE_GLSL};`,
  )}
  surfaceBase = vec4(base, surface == ${SURFACE.water} ? 1.0 : 0.0);
  surfaceFinish = vec4(sceneThemeDiffuseAB(finish.x), finish.yz);
}

void main() {
  describeSurface(int(material));
  paintIndex = gl_VertexID / 3;
  int drawn = reliefDraw > 0.5 ? gl_InstanceID + int(reliefInstance + 0.5) : 6;
  float side = drawn == 1 || drawn == 3 ? -1.0 : 1.0;
  int style;
  float halfWidth, capped, grow, band;
  vec2 rim;
  vec2 placed = roadReliefPlace(position.xy, edge, PASSES[drawn], side, style, halfWidth, capped, rim, grow, band);
  relief = ivec2(TIERS[drawn], style);
  ribbon = vec4(halfWidth, grow, capped, step(0.25, fract(material)));
  rimAndBand = vec4(rim, band, 0.0);
  worldPosition = vec3(placed, position.z);
  gl_Position = matrix * vec4(worldPosition, 1.0);
}
`;
}

/**
 * The normal is straight up whatever the triangle's slope. The text must come after the inputs,
 * `light` and the theme's functions, since GLSL wants names declared before they are used.
 */
const SURFACE_COLOR = `
vec3 surfaceColor(vec3 view) {
  vec3 up = vec3(0.0, 0.0, 1.0);
  return sceneThemeShade(surfaceBase.rgb, up, light, view, surfaceFinish.xy)
    + graphiteSatin(up, light, view, surfaceFinish.z, surfaceFinish.w);
}
`;

/**
 * Schlick's approximation of Fresnel reflection: 0.02 seen from straight above, about 0.05 at a
 * `view.z` of 0.5, and near 1 at grazing angles, where the cap of 0.85 keeps some of the water's
 * own colour. It changes `color`, so it has to follow `surfaceColor`.
 */
const MIRRORED_SKY = `
  if (surfaceBase.a > 0.5) {
    vec3 sky = mix(vec3(0.092, 0.118, 0.152), vec3(${SCENE_LIGHT_FOG.map(glslFloat).join(', ')}), themeWeight);
    float away = 1.0 - clamp(view.z, 0.0, 1.0);
    float mirrored = 0.02 + 0.98 * away * away * away * away * away;
    color = mix(color, sky, min(0.85, mirrored));
  }`;

/** Signed metres from a ribbon's mapped edge, negative inside; `footprint` is the width of a pixel there. */
const ALONG_EDGE = `
  int style = relief.y;
  float halfWidth = ribbon.x;
  bool capped = ribbon.z > 0.5;
  float edgeDistance = capped ? length(rimAndBand.xy) * (halfWidth + ribbon.y) - halfWidth : rimAndBand.z;
  float footprint = max(fwidth(edgeDistance), 0.0001);`;

/**
 * Needs the `edgeDistance` that ALONG_EDGE declares. The sign is turned, so the depth function
 * gets metres inward from the edge.
 */
const OWNED_DEPTH = 'gl_FragDepth = roadReliefDepth(relief.x, -edgeDistance, ribbon.w, ribbon.z);';

/** What each part does with a pixel: it may discard it, writes its depth, and sets `color`, `alpha` and `kept`. */
function partBody(part: Exclude<SurfacePart, 'keys'>, relief: boolean): string {
  const view = `
  vec3 towardsEye = eye - worldPosition;
  vec3 view = towardsEye / max(length(towardsEye), 0.00001);`;
  switch (part) {
    case 'surface':
      // With a half width of 3 and an expansion of 0.5, a rim length of 1 lies 0.5 m outside and 0
      // lies 3 m inside. `footprint` is taken before the discard because derivatives are undefined
      // once neighbouring pixels go different ways. Without relief no depth is written and the
      // triangle's own counts.
      return `${when(
        relief,
        `
  int mode = int(reliefDepth.w + 0.5);
  float edgeDistance = length(rimAndBand.xy) * (ribbon.x + ribbon.y) - ribbon.x;
  float footprint = max(fwidth(edgeDistance), 0.0001);
  if (mode == ${RELIEF_MODE.band} && -edgeDistance > roadReliefGutter(relief.y, ribbon.x) + footprint) discard;
  gl_FragDepth = mode == ${RELIEF_MODE.shade} ? 1.0 : roadReliefPaintDepth(paintIndex);`,
      )}${view}
  color = surfaceColor(view);${when(relief, MIRRORED_SKY)}`;
    case 'casing':
      // Style 3 sets no colour: `color` stays black and only `alpha` varies, which makes it a
      // shadow along the path. The other styles bring their own colour and coverage.
      return `${ALONG_EDGE}
  if (style == 0 || (capped && edgeDistance <= 0.0)) discard;
  ${OWNED_DEPTH}${view}
  if (style == 3) {
    alpha *= pathEdgeShade(edgeDistance, footprint);
  } else {
    vec4 casing = roadKerbCasing(edgeDistance, footprint, style, light, view);
    color = casing.rgb;
    alpha *= casing.a;
  }`;
    case 'gutter':
      // `kerb.a` is the share of asphalt that shows through. In layer mode it goes to `kept`, so
      // that blending lets the asphalt already drawn through; otherwise this program adds that
      // asphalt itself.
      return `${ALONG_EDGE}
  float gutter = roadReliefGutter(style, halfWidth);
  if (style == 0 || gutter <= 0.0 || -edgeDistance > gutter + footprint) discard;
  ${OWNED_DEPTH}${view}
  vec4 kerb = roadGutterLayer(-edgeDistance, footprint, rimAndBand.xy, gutter, light, view);
  color = kerb.rgb;
  if (int(reliefDepth.w + 0.5) == ${RELIEF_MODE.layer}) kept = kerb.a;
  else color += surfaceColor(view) * kerb.a;`;
  }
}

export function worldSurfaceFragmentShader(part: SurfacePart, {relief, regional}: SurfaceLook): string {
  const head = `#version 300 es
precision highp float;
precision highp int;
flat in int paintIndex;
flat in ivec2 relief;
flat in vec4 ribbon;
flat in vec4 surfaceBase;
flat in vec4 surfaceFinish;
in vec4 rimAndBand;
in vec3 worldPosition;
out vec4 fragColor;
${when(relief, ROAD_RELIEF_DEPTH_GLSL)}`;
  // Needs `relief`, as the depth functions come into this short program only with it.
  if (part === 'keys') {
    // Neither of the two insides that claim by their tier looks at the distance.
    return `${head}
void main() {
  gl_FragDepth = int(reliefDepth.w + 0.5) == ${RELIEF_MODE.paintKeys}
    ? roadReliefPaintDepth(paintIndex)
    : roadReliefDepth(relief.x, 0.0, ribbon.w, ribbon.z);
  fragColor = vec4(0.0);
}
`;
  }
  // `feather` is measured before the body, which may discard. Where a pixel spans 0.5 m the border
  // fades over 4 m, so 2 m inside gives half the alpha. Colour leaves multiplied by alpha: a
  // `kept` of 0.25 at full alpha writes 0.75, and the subtraction takes out the haze that the
  // layer beneath already has.
  return `${head}
uniform vec3 eye;
uniform vec3 light;
uniform vec4 cityView;
uniform float detailWeight;
${when(regional, 'uniform vec4 coverageBounds; // west, north, east, south')}
${CITY_DEPTH_GLSL}
${SCENE_THEME_GLSL}
${SCENE_DIFFUSE_GLSL}
${GRAPHITE_SATIN_GLSL}
${ROAD_RELIEF_GLSL}
${SURFACE_COLOR}
void main() {
  float alpha = detailWeight;
  float kept = 0.0; // share of what lies beneath
  vec3 color = vec3(0.0);
  ${when(regional, 'vec2 feather = clamp(fwidth(worldPosition.xy) * 8.0, 0.001, 24.0);')}${partBody(part, relief)}
  ${when(
    regional,
    `vec2 margin = min(worldPosition.xy - coverageBounds.xy, coverageBounds.zw - worldPosition.xy);
  vec2 inside = smoothstep(vec2(0.0), feather, margin);
  alpha *= min(inside.x, inside.y);`,
  )}
  vec3 shaded = sceneThemeDepthShade(color, worldPosition, eye, cityView);
  ${when(part === 'gutter', 'if (kept > 0.0) shaded -= kept * sceneThemeDepthShade(vec3(0.0), worldPosition, eye, cityView);')}
  fragColor = vec4(shaded * alpha, (1.0 - kept) * alpha);
}
`;
}
