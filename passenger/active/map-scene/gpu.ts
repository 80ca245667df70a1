import type {RendererMap} from '../types.ts';

/** Tells the page which graphics draw the map; its motion adapts to them. */
export function announceGpu(gl: WebGL2RenderingContext | WebGLRenderingContext | null | undefined): void {
  if (!gl) return;
  try {
    const unmasked = gl.getExtension('WEBGL_debug_renderer_info');
    const read = (name: number) => String(gl.getParameter(name) ?? '');
    const renderer = read(unmasked?.UNMASKED_RENDERER_WEBGL ?? gl.RENDERER);
    const vendor = read(unmasked?.UNMASKED_VENDOR_WEBGL ?? gl.VENDOR);
    window.dispatchEvent(new CustomEvent('ostrel:gpu', {detail: {renderer, vendor}}));
  } catch {
    // The page then judges the device by its other hints.
  }
}

/** False from the moment in which the graphics are lost, which the map itself hears of only later. */
export function hasGraphics(map: RendererMap): boolean {
  return map.getCanvas().getContext('webgl2')?.isContextLost() !== true;
}
