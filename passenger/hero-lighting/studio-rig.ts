import {
  Color,
  DataTexture,
  DoubleSide,
  LinearFilter,
  Mesh,
  MeshBasicMaterial,
  PlaneGeometry,
  Scene,
  type Texture,
} from 'three';

/** How far every bake of the studio is blurred, radians. */
export const STUDIO_BLUR = 0.035;

/** Metres; a strength of 1 is white. */
const PANELS = [
  {name: 'Broad key softbox', size: [3.2, 7.2], at: [-4.8, 4.5, 2.5], strength: 3.8},
  {name: 'Shoulder strip', size: [0.85, 7.8], at: [4.1, 2.8, -1.1], strength: 2.4},
  {name: 'Ceiling diffusion', size: [4.8, 5.4], at: [0.4, 6.8, -1.6], strength: 1.65},
  {name: 'Front fill', size: [3.4, 2], at: [0.2, 1.8, 6], strength: 0.85},
  {name: 'Rear separation', size: [1.2, 3.6], at: [-3.2, 2.2, -5.4], strength: 1.15},
] as const;

/** Soft boxes around a car. It is never drawn on the screen: it is baked once into what the car's paint reflects. */
class HeroStudioRig extends Scene {
  readonly #mask = softEdges();

  constructor(background: Texture | Color | null) {
    super();
    this.background = background ?? new Color('#121718');
    if (background && 'isTexture' in background) this.backgroundIntensity = 0.045;
    for (const {name, size, at, strength} of PANELS) {
      const panel = new Mesh(
        new PlaneGeometry(size[0], size[1]),
        new MeshBasicMaterial({
          map: this.#mask,
          color: new Color('#f5f7f6').multiplyScalar(strength),
          transparent: true,
          depthWrite: false,
          side: DoubleSide,
          forceSinglePass: true,
          toneMapped: false,
        }),
      );
      panel.name = name;
      panel.position.fromArray(at);
      panel.lookAt(0, 0.65, 0);
      this.add(panel);
    }
  }

  override dispose(): void {
    super.dispose();
    for (const panel of this.children as Mesh<PlaneGeometry, MeshBasicMaterial>[]) {
      panel.geometry.dispose();
      panel.material.dispose();
    }
    this.#mask.dispose();
  }
}

/** A texture as background is the far light of a real place, and stays dim behind the panels. */
export const makeHeroStudioRig = (background: Texture | Color | null = null) => new HeroStudioRig(background);

function softEdges(): DataTexture {
  const [width, height] = [64, 128];
  const pixels = new Uint8Array(width * height * 4).fill(255);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const [u, v] = [(x + 0.5) / width, (y + 0.5) / height];
      const t = Math.min(1, Math.min(u, 1 - u, v, 1 - v) / 0.13);
      pixels[(y * width + x) * 4 + 3] = Math.round(255 * t * t * (3 - 2 * t));
    }
  }
  const mask = new DataTexture(pixels, width, height);
  mask.minFilter = LinearFilter;
  mask.magFilter = LinearFilter;
  mask.needsUpdate = true;
  return mask;
}
