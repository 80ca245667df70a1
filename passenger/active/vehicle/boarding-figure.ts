import {CapsuleGeometry, Group, Mesh, MeshStandardMaterial, SphereGeometry} from 'three';
import {smoothUnit} from '../../../shared/clamp.ts';

/** What the ride wants its car to show at this moment; `progress` runs from 0 to 1. */
export interface RidePresentationSample {
  kind: 'arrival' | 'boarding' | null;
  progress: number;
  active: boolean;
}

/** The passenger as a pale shape that walks from the kerb up to the car's right rear door and fades. */
export class BoardingFigure extends Group {
  readonly #material = new MeshStandardMaterial({
    color: '#d6dfeb',
    roughness: 0.9,
    metalness: 0,
    transparent: true,
    opacity: 0,
    depthWrite: false,
  });

  constructor() {
    super();
    const body = new Mesh(new CapsuleGeometry(0.16, 0.6, 4, 8), this.#material);
    body.position.y = 0.78;
    const head = new Mesh(new SphereGeometry(0.13, 8, 6), this.#material);
    head.position.y = 1.3;
    this.add(body, head);
    this.visible = false;
  }

  show({kind, progress, active}: RidePresentationSample): void {
    this.visible = active && kind === 'boarding';
    if (!this.visible) return;
    this.position.set(-1.65 + 0.8 * smoothUnit(progress), 0, -0.4); // the car's left is at positive x
    this.#material.opacity = 0.65 * Math.min(1, progress / 0.16, (1 - progress) / 0.25);
  }
}
