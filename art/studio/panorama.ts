/** Runs in the browser: measures the light that falls on a car in the street at night. Opened by `studio.ts`. */
import {
  CubeCamera,
  FloatType,
  HalfFloatType,
  Scene,
  ShaderMaterial,
  WebGLCubeRenderTarget,
  WebGLRenderer,
  WebGLRenderTarget,
} from 'three';
import {FullScreenQuad} from 'three/examples/jsm/postprocessing/Pass.js';
import {skyDome} from './dusk.ts';
import {street} from './street.ts';

declare global {
  interface Window {
    surveyStreet(width: number, height: number): Promise<string>;
  }
}

// Draws the street into a cube around one point, unrolls the cube into a rectangle of directions
// and answers with the raw floats as a data URL.
window.surveyStreet = async (width, height) => {
  const renderer = new WebGLRenderer();
  const scene = new Scene().add(skyDome(), street());
  // Half floats keep light brighter than 1, such as that of the lamps, which bytes would cut off.
  const around = new WebGLCubeRenderTarget(512, {type: HalfFloatType});
  const probe = new CubeCamera(0.1, 1000, around);
  probe.position.set(0, 1.1, 1);
  probe.update(renderer, scene);

  const unrolled = new WebGLRenderTarget(width, height, {type: FloatType});
  // The width covers a full circle and the height goes from straight down to straight up. The
  // centre, 0.5 and 0.5, gives the direction (1, 0, 0).
  const unroll = new ShaderMaterial({
    uniforms: {around: {value: around.texture}},
    vertexShader: 'varying vec2 at; void main() { at = uv; gl_Position = vec4(position.xy, 0.0, 1.0); }',
    fragmentShader: `uniform samplerCube around; varying vec2 at;
      void main() {
        float turn = (at.x - 0.5) * 6.2831853, up = (at.y - 0.5) * 3.14159265;
        vec3 way = vec3(cos(up) * cos(turn), sin(up), cos(up) * sin(turn));
        gl_FragColor = vec4(textureCube(around, way).rgb, 1.0);
      }`,
  });
  renderer.setRenderTarget(unrolled);
  new FullScreenQuad(unroll).render(renderer);
  const pixels = new Float32Array(width * height * 4);
  renderer.readRenderTargetPixels(unrolled, 0, 0, width, height, pixels);
  renderer.dispose();

  const light = new Float32Array(width * height * 3);
  for (let row = 0; row < height; row++) {
    for (let column = 0; column < width; column++) {
      // With 8 columns and 4 rows, the first pixel written comes from index (3 * 8 + 0) * 4 = 96,
      // the start of the last row read.
      const from = ((height - 1 - row) * width + column) * 4; // the last row comes first
      light.set(pixels.subarray(from, from + 3), (row * width + column) * 3);
    }
  }
  // The same memory seen as bytes, without any header: the receiver has to know width, height and
  // three floats a pixel.
  const bytes = new Uint8Array(light.buffer);
  const file = await new Promise<string>(resolve => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.readAsDataURL(new Blob([bytes]));
  });
  return file;
};
