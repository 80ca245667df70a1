const RISE = '0.10'; // metres over the road

/** Stretches of slow traffic that the route can show at a time. */
export const MOST_JAMS = 16;

export const VERTEX_SHADER = `#version 300 es
layout(location = 0) in vec3 position;
layout(location = 1) in vec2 offset;
layout(location = 2) in float metres;
layout(location = 3) in vec2 ribbon;
uniform mat4 matrix;
uniform float halfWidth;
uniform float deckWeight;
out float routeMetres;
out vec2 across;

void main() {
  routeMetres = metres;
  across = ribbon;
  gl_Position = matrix * vec4(position.xy + offset * halfWidth, position.z * deckWeight + ${RISE}, 1.0);
}
`;

/**
 * `jam` holds the metres of route from which and up to which the traffic is slow, and there the line has `jamColor`.
 * `paint`, `width` and `feather` hold the layers of the route's paint, bottom to top; the fourth is its line.
 */
export const FRAGMENT_SHADER = `#version 300 es
precision highp float;
in float routeMetres;
in vec2 across;
uniform float progress;
uniform float reveal;
uniform float revealFade;
uniform float comet;
uniform vec4 paint[5];
uniform float width[5];
uniform float feather[5];
uniform vec2 jam[${MOST_JAMS}];
uniform vec3 jamColor[${MOST_JAMS}];
uniform int jams;
out vec4 color;

float inside(float edge, float size, float soft) {
  return 1.0 - smoothstep(max(0.0, size - soft), size, edge);
}

void main() {
  float edge = length(across); // 0 in the middle, 1 at the edge; beyond it in the corners of the round ends
  float pixel = max(fwidth(edge), 0.0001);
  float beyondCar = routeMetres - progress;
  float drawn = 1.0 - smoothstep(reveal - 12.0, reveal, routeMetres);
  float ahead = smoothstep(-0.5, 1.4, beyondCar) * drawn;
  float trail = smoothstep(-42.0, -2.0, beyondCar) * (1.0 - ahead) * drawn;

  vec4 slow = vec4(0.0);
  for (int i = 0; i < jams; i++) {
    if (routeMetres >= jam[i].x && routeMetres <= jam[i].y) slow = vec4(jamColor[i], 1.0);
  }

  vec4 result = vec4(0.0);
  for (int i = 0; i < 5; i++) {
    float soft = pixel * feather[i];
    float alpha = paint[i].a * inside(edge, width[i], soft) * ahead;
    if (i == 3) alpha = max(alpha, paint[i].a * trail * 0.30 * inside(edge, 0.70 * width[i], soft));
    vec3 tone = i < 3 ? paint[i].rgb : mix(paint[i].rgb, slow.rgb, slow.a);
    result = vec4(tone * alpha, alpha) + result * (1.0 - alpha);
  }
  float glare = 0.25 * comet * drawn * (1.0 - smoothstep(0.0, 60.0, reveal - routeMetres));
  result.rgb = mix(result.rgb, vec3(result.a), glare);
  color = result * revealFade;
}
`;
