import {graphiteDiffuseCoefficients} from '../style/graphite-materials.ts';

/*
 * Kerbs, gutters and paved edges. A street keeps its mapped line and width; its edge is a set of bands that the shaders
 * lay along the ribbon. Where ribbons overlap, each sample belongs to one of them, so that kerbs run around all
 * carriageways taken together and never across one. Shaders mix every grey from night to day by `themeWeight`.
 */

/** Metres, but for the opacity. */
export const ROAD_KERB = Object.freeze({
  top: 0.16, // width of the stone, outwards from the carriageway's edge
  height: 0.13,
  paved: 1.15, // the footway beyond the stone
  kerbOnly: 0.34, // what fast roads and driveways have instead
  gutter: 0.55, // at most; inside the carriageway
  pavedOpacity: 0.88,
});

/** Neighbouring bands overlap by so many metres, or a row of pixels could stay open between them. */
export const ROAD_RELIEF_SEAL = 0.02;

const KERB_ONLY_OPACITY = 0.55;
const REACH = {paved: ROAD_KERB.top + ROAD_KERB.paved, kerbOnly: ROAD_KERB.top + ROAD_KERB.kerbOnly};

/** How far each pass of a usual street reaches beyond its mapped edge. */
export const ROAD_RELIEF_EXPAND = Object.freeze([REACH.paved, 0, -ROAD_KERB.gutter]);

/** The ground darkens a little around a footway. */
export const PATH_EDGE = Object.freeze({reach: 0.4, shade: Object.freeze({dark: 0.22, light: 0.12})});

const grey = (dark: number, light: number) => Object.freeze({dark, light});
export const ROAD_RELIEF_MATERIALS = Object.freeze({
  kerb: grey(0.255, 0.86),
  paved: grey(0.066, 0.79),
  contact: grey(0.42, 0.3), // darkening at the foot of the kerb
});
const KERB_ROUGHNESS = {dark: 1.02, light: 1.08};

// ── Instances ────────────────────────────────────────────────────────────────────────────────────────────────────

/** What an instance of a ribbon draws: 0 the ribbon as it is, 1 the casing outside, 2 the gutter, 3 the inside. */
export const ROAD_RELIEF_PASSES = Object.freeze([1, 1, 2, 2, 3, 3, 0]);
/** How strong its claim to a sample is: casing, walkway, gutter, carriageway. */
export const ROAD_RELIEF_TIERS = Object.freeze([0, 0, 2, 2, 3, 1, 3]);

export const roadReliefTier = (instance: number): number => ROAD_RELIEF_TIERS[instance] ?? 0;

// ── Who owns a sample ────────────────────────────────────────────────────────────────────────────────────────────

const DEPTH_STEP = 1 / 16_777_216; // of a depth buffer with 24 bits

/** A key is a distance in metres; it ends in the depth buffer, where the strongest is the nearest. */
export const ROAD_RELIEF_DEPTH = Object.freeze({
  min: -2, // m; how deep a sample may lie in its own ribbon
  max: 6,
  tier: 9, // m between two tiers
  margin: 0.01, // share of the window that stays empty at each end
  bias: 4 * DEPTH_STEP, // a shading pass finds what its depth pass has written
  tie: 2 * DEPTH_STEP, // ribbons of odd tiles win over their copies
  fan: 4 * DEPTH_STEP, // bands win over round ends
  gap: 0.0001, // smallest usable window
  paint: 0.5, // m between a tier and the keys of the painting order
});

const {min, max, tier, paint} = ROAD_RELIEF_DEPTH;
const SPAN = 3 * tier + max - min;

/** 0 weakest to 1 strongest, as the shader computes it. `depth` is metres into the ribbon. */
export function roadReliefDepthKey(instance: number, depth: number): number {
  const at = roadReliefTier(instance);
  const within = at === 1 ? min : at === 3 ? max : Math.min(max, Math.max(min, depth));
  return (at * tier + within - min) / SPAN;
}

interface PaintKeys {
  readonly walkways: readonly [first: number, step: number];
  readonly carriageways: readonly [first: number, step: number];
  readonly gutters: readonly [key: number, step: number];
}

/** Keys by which a later triangle covers an earlier one of its kind, and nothing else. */
export function roadReliefPaintKeys(triangles: number): PaintKeys {
  const step = (tier - 2 * paint) / SPAN / Math.max(1, triangles);
  const width = max - min;
  return {
    walkways: [(tier + paint) / SPAN, step],
    carriageways: [(3 * tier + width - paint) / SPAN, -step],
    gutters: [(2 * tier + width + paint / 2) / SPAN, 0],
  };
}

/** The depths above those of the renderer's own volumes, or null where it leaves none. */
export function roadReliefDepthWindow(
  range: ArrayLike<number> | null | undefined,
): readonly [strongest: number, weakest: number] | null {
  const far = Number(range?.[1]);
  if (!(far > 0) || !(1 - far >= ROAD_RELIEF_DEPTH.gap)) return null;
  const empty = (1 - far) * ROAD_RELIEF_DEPTH.margin;
  return [far + empty, 1 - empty];
}

// ── Shaders ──────────────────────────────────────────────────────────────────────────────────────────────────────

const f = (value: number) => value.toFixed(4);
const tiny = (value: number) => value.toExponential(6);

const GUTTER_GLSL = `
float roadReliefGutter(int style, float halfWidth) {
  return style == 3 ? 0.0 : min(${f(ROAD_KERB.gutter)}, 0.45 * halfWidth);
}
`;

/** Moves a ribbon's vertices onto the band of a pass. `scale` and `cap` are what the rim's last float is packed with. */
export function roadReliefVertexGLSL(scale: number, cap: number): string {
  return `${GUTTER_GLSL}
int roadReliefStyle(float code) {
  return int(code / ${f(scale)} + 0.0005);
}
float roadReliefReach(int style) {
  return style == 1 ? ${f(REACH.paved)} : style == 2 ? ${f(REACH.kerbOnly)} : ${f(PATH_EDGE.reach)};
}
vec2 roadReliefPlace(vec2 position, vec4 edge, int pass, float side, out int style, out float halfWidth,
    out float capped, out vec2 rim, out float grow, out float band) {
  capped = step(${f(cap)}, edge.w);
  float code = edge.w - capped * ${f(cap)};
  style = roadReliefStyle(code);
  halfWidth = code - ${f(scale)} * float(style);
  bool fan = capped > 0.5;
  rim = fan ? edge.xy : edge.xy * edge.z;
  grow = 0.0;
  band = 0.0;
  if (pass == 0) return position;

  float gutter = roadReliefGutter(style, halfWidth);
  if (pass == 3) {
    if (style > 0 && gutter > 0.0) grow = ${f(ROAD_RELIEF_SEAL)} - gutter;
    return position + rim * grow;
  }
  if (fan) {
    // One side draws the whole round end, the other folds it away.
    grow = style > 0 && side > 0.0 ? (pass == 1 ? roadReliefReach(style) : 0.0) : -halfWidth;
    return position + rim * grow;
  }
  float inner = pass == 1 ? ${f(-ROAD_RELIEF_SEAL)} : -gutter;
  float outer = pass == 1 ? roadReliefReach(style) : 0.0;
  if (style == 0 || (pass == 2 && gutter <= 0.0)) inner = outer = 0.0;
  band = mix(inner, outer, (edge.z * side + 1.0) * 0.5);
  rim = edge.xy * side;
  return position - edge.xy * edge.z * halfWidth + rim * (halfWidth + band);
}
`;
}

const byTheme = ({dark, light}: {dark: number; light: number}) => `mix(${f(dark)}, ${f(light)}, themeWeight)`;
const NIGHT_KERB = graphiteDiffuseCoefficients(KERB_ROUGHNESS.dark).map(f).join(', ');

/**
 * The light on the bands. `d` is the distance outwards from the mapped edge and `e` the one inwards, `w` the width of a
 * pixel there: each band is filtered over it, and a kerb thinner than a pixel turns into a faint steady line. Goes after
 * the theme's and the diffuse light's snippets.
 */
export const ROAD_RELIEF_GLSL = `${GUTTER_GLSL}
float roadReliefBand(float d, float w, float a, float b) {
  return clamp((min(d + 0.5 * w, b) - max(d - 0.5 * w, a)) / w, 0.0, 1.0);
}
float pathEdgeShade(float d, float w) {
  return (1.0 - smoothstep(0.0, ${f(PATH_EDGE.reach)}, d + 0.5 * w)) * ${byTheme(PATH_EDGE.shade)};
}
vec3 roadKerbAlbedo() {
  return vec3(${byTheme(ROAD_RELIEF_MATERIALS.kerb)});
}
vec2 roadKerbDiffuse() {
  return themeWeight > 0.0 ? sceneThemeDiffuseAB(${byTheme(KERB_ROUGHNESS)}) : vec2(${NIGHT_KERB});
}
vec4 roadKerbCasing(float d, float w, int style, vec3 light, vec3 view) {
  vec3 up = vec3(0.0, 0.0, 1.0);
  vec2 ab = roadKerbDiffuse();
  vec3 kerb = sceneThemeShade(roadKerbAlbedo(), up, light, view, ab);
  vec3 paving = sceneThemeShade(vec3(${byTheme(ROAD_RELIEF_MATERIALS.paved)}), up, light, view, ab);
  float top = roadReliefBand(d, w, 0.0, ${f(ROAD_KERB.top)});
  float reach = style == 1 ? ${f(ROAD_KERB.paved)} : ${f(ROAD_KERB.kerbOnly)};
  float edge = 1.0 - smoothstep(${f(ROAD_KERB.top)} + 0.4 * reach, ${f(ROAD_KERB.top)} + reach, d + 0.5 * w);
  float opacity = style == 1 ? ${f(ROAD_KERB.pavedOpacity)} : ${f(KERB_ONLY_OPACITY)};
  return vec4(mix(paving, kerb, top), max(top, edge * opacity));
}
// The kerb's face, its shadow and its contact shade, over whatever asphalt lies there: asphalt * a + rgb.
vec4 roadGutterLayer(float e, float w, vec2 rim, float gutter, vec3 light, vec3 view) {
  vec3 inward = vec3(-rim / max(length(rim), 0.0001), 0.0);
  vec2 ab = roadKerbDiffuse();
  float horizon = max(view.z, 0.08);
  float facing = dot(inward.xy, view.xy);
  float face = min(${f(ROAD_KERB.height)} * max(0.0, facing) / horizon, 0.4 * gutter);
  float hidden = min(${f(ROAD_KERB.height)} * max(0.0, -facing) / horizon, 0.4 * gutter);
  vec3 kerbFace = sceneThemeShade(roadKerbAlbedo(), inward, light, view, ab);
  vec3 kerbTop = sceneThemeShade(roadKerbAlbedo(), vec3(0.0, 0.0, 1.0), light, view, ab);
  float foot = face + hidden;
  float contact = 1.0 - smoothstep(foot, gutter, e);
  contact *= contact;
  float shadowLength = ${f(ROAD_KERB.height)} * max(0.0, -dot(inward.xy, light.xy)) / max(light.z, 0.2);
  float shadow = roadReliefBand(e, w, foot, foot + shadowLength);
  float faceCover = roadReliefBand(e, w, hidden, foot);
  float topCover = roadReliefBand(e, w, -1.0, hidden);
  float ground = (1.0 - ${byTheme(ROAD_RELIEF_MATERIALS.contact)} * contact) * (1.0 - 0.35 * shadow);
  vec3 kerb = kerbFace * faceCover * (1.0 - topCover) + kerbTop * topCover;
  return vec4(kerb, ground * (1.0 - faceCover) * (1.0 - topCover));
}
vec3 roadGutter(vec3 asphalt, float e, float w, vec2 rim, float gutter, vec3 light, vec3 view) {
  vec4 layer = roadGutterLayer(e, w, rim, gutter, light, view);
  return asphalt * layer.a + layer.rgb;
}
`;

/** The keys of samples as depths. `reliefDepth` holds the window, a bias and the mode of the draw. */
export const ROAD_RELIEF_DEPTH_GLSL = `
uniform vec4 reliefDepth;
uniform vec2 reliefPaint;
float roadReliefDepth(int tier, float depth, float tie, float fan) {
  float within = tier == 1 ? ${f(min)} : tier == 3 ? ${f(max)} : clamp(depth, ${f(min)}, ${f(max)});
  float key = (float(tier) * ${f(tier)} + within - ${f(min)}) / ${f(SPAN)};
  return mix(reliefDepth.y, reliefDepth.x, key) - reliefDepth.z
    - tie * ${tiny(ROAD_RELIEF_DEPTH.tie)} + fan * ${tiny(ROAD_RELIEF_DEPTH.fan)};
}
float roadReliefPaintDepth(int index) {
  return mix(reliefDepth.y, reliefDepth.x, reliefPaint.x + float(index) * reliefPaint.y) - reliefDepth.z;
}
`;
