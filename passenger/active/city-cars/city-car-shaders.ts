/*
 * Both passes share one program: with `lampStrength` at 0 it draws the cars, else the light of their lamps on the road,
 * which needs no mesh. The car's own axes are x to its right, y to its rear, z up.
 */

export const VERTEX_SHADER = `#version 300 es
layout(location = 0) in vec3 point;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec4 paint;
layout(location = 3) in vec3 origin;
layout(location = 4) in vec4 pose; // cosine and sine of the heading, slope, 1 for the passenger's own car
uniform mat4 matrix;
uniform vec2 scales; // of free cars, and of the passenger's own
uniform float beforeHouses; // m by which the passenger's own comes forward
uniform vec3 eyeDirection;
uniform float lampStrength;
out vec3 shade;
out vec2 beam;

const vec3 LIGHT = vec3(-0.40, -0.45, 0.80);
const vec2 CORNERS[6] = vec2[6](
  vec2(-1.0, 0.0), vec2(1.0, 0.0), vec2(-1.0, 1.0), vec2(-1.0, 1.0), vec2(1.0, 0.0), vec2(1.0, 1.0)
);

vec2 turned(vec2 v) {
  return vec2(v.x * pose.x - v.y * pose.y, v.x * pose.y + v.y * pose.x);
}

void main() {
  vec3 local = point;
  beam = vec2(0.0);
  shade = vec3(0.0);
  if (lampStrength > 0.0) {
    beam = CORNERS[gl_VertexID];
    local = vec3(2.75 * beam.x, -2.0 - 7.4 * beam.y, 0.09);
  } else {
    vec3 n = vec3(turned(normal.xy), normal.z);
    float diffuse = max(0.0, dot(n, LIGHT));
    float up = 2.0 * dot(n, eyeDirection) * n.z - eyeDirection.z;
    float sky = smoothstep(-0.20, 0.87, up);
    float coat = pow(max(0.0, dot(n, normalize(eyeDirection + LIGHT))), 8.0);
    shade = paint.rgb * (0.67 + 0.39 * diffuse)
      + paint.a * (sky * vec3(0.13, 0.17, 0.19) + coat * vec3(0.11, 0.12, 0.13));
  }
  bool own = pose.w > 0.5;
  local *= own ? scales.y : scales.x;
  local.z -= pose.z * local.y;
  vec3 place = origin + vec3(turned(local.xy), local.z);
  gl_Position = matrix * vec4(place, 1.0);
  if (own && lampStrength <= 0.0 && beforeHouses > 0.0) {
    vec4 before = matrix * vec4(place + beforeHouses * eyeDirection, 1.0);
    gl_Position.z = before.z / before.w * gl_Position.w;
  }
}
`;

/**
 * For a car the shade from the vertices is the final colour. For the light, `beam.x` runs from -1
 * to 1 across and `beam.y` from 0 to 1 ahead; `abs(beam.x)` mirrors one lobe into two. A lobe's
 * middle moves from 0.53 to 0.93 off the axis and its half width grows from 0.37 to 1.73, so it
 * has faded before the side at 2.75. The envelope hides the near and far edges. The colour is
 * already multiplied by alpha, which the blending has to expect. `lampStrength` needs `highp`
 * because the vertex shader declares it so by default, and a shared uniform must match.
 */
export const FRAGMENT_SHADER = `#version 300 es
precision mediump float;
uniform highp float lampStrength;
in vec3 shade;
in vec2 beam;
out vec4 color;

void main() {
  if (lampStrength <= 0.0) {
    color = vec4(shade, 1.0);
    return;
  }
  float forward = beam.y;
  float track = abs(2.75 * abs(beam.x) - (0.53 + 0.40 * forward));
  float lobe = 1.0 - smoothstep(0.0, 0.37 + 1.36 * forward, track);
  float envelope = smoothstep(0.0, 0.10, forward) * (1.0 - smoothstep(0.14, 1.0, forward));
  float alpha = lampStrength * lobe * envelope;
  color = vec4(vec3(0.93, 0.96, 0.84) * alpha, alpha);
}
`;
