import {Marker} from 'maplibre-gl';
import {validPosition} from '../../../shared/ground.ts';
import type {LatLng, RendererMap} from '../types.ts';
import {localeText} from './map-marks.ts';
import type {MapScene} from './map-scene.ts';
import {mapMotion} from './motion.ts';

/** Between the label and the edges of the map, px. */
export const DESTINATION_LABEL_MARGIN = 12;
const FOOT = 56; // px from the place to the label above it
const UNDER_HEADER = 10; // px that a label may rise above the clear part of the map, which begins so far below the buttons
const AGAIN = 6; // px more that it needs to come back

/**
 * How far the label slides aside so that it stays on the map while its flag keeps the place; null when the flag itself
 * is off the map. All in pixels, `x` from the map's left edge.
 */
export function labelShift(x: number, viewport: number, width: number): number | null {
  if (!(x >= 0 && x <= viewport)) return null;
  const least = DESTINATION_LABEL_MARGIN + width / 2;
  const within = Math.min(Math.max(x, least), Math.max(least, viewport - least));
  return Math.round((within - x) * 100) / 100;
}

/** Where the ride ends: a square on a stalk, on one renderer map. */
export class DestinationFlag {
  readonly #scene: MapScene;
  readonly #map: RendererMap;
  readonly #marker: Marker;
  readonly #label: HTMLElement | null = null;
  /** Moves in the root's place, whose transform belongs to the renderer. */
  readonly #flag: HTMLElement | null = null;
  #target: LatLng | null = null;
  #attached = false;

  // Sizes come from observations: the label is placed on every frame of a camera move and must not ask the layout.
  #viewport = 0;
  #width = 0;
  #height = 0;
  #shift: number | null = null;
  #outside = false;
  #animations: Animation[] = [];

  constructor(scene: MapScene, map: RendererMap) {
    this.#scene = scene;
    this.#map = map;
    const {passenger, driver} = scene;
    const root = part(passenger ? 'mobility-destination mobility-destination--passenger' : 'mobility-destination');
    const body = ['head', 'stalk', 'ground'].map(name => part(`mobility-flag-${name}`));
    if (passenger) {
      this.#label = part('mobility-flag-label');
      body.unshift(this.#label);
    }
    if (passenger && !driver) {
      this.#flag = part('mobility-flag');
      this.#flag.append(...body, part('mobility-ring'));
      root.append(this.#flag);
    } else {
      root.append(...body);
    }
    const alignment = passenger ? 'viewport' : 'map';
    this.#marker = new Marker({
      element: root,
      anchor: 'bottom',
      rotationAlignment: alignment,
      pitchAlignment: alignment,
    });
    if (this.#label) this.#watchSizes(this.#label);
  }

  describe(kind: string | null, label: string | null): void {
    const root = this.#marker.getElement();
    if (kind) root.dataset['kind'] = kind;
    else delete root.dataset['kind'];
    const text = label ? localeText(label) : '';
    if (this.#label && this.#label.textContent !== text) this.#label.textContent = text;
  }

  /** Null, like a place that is none, takes the flag down. */
  show(target: LatLng | null): void {
    this.#target = validPosition(target) ? target : null;
    if (!this.#target) {
      this.remove();
      return;
    }
    this.#marker.setLngLat([this.#target.lng, this.#target.lat]);
    if (!this.#attached) this.#marker.addTo(this.#map);
    this.#attached = true;
    this.placeLabel();
  }

  remove(): void {
    this.#marker.remove();
    this.#attached = false;
  }

  /** Runs with every movement of the camera. */
  placeLabel(): void {
    const label = this.#label;
    if (!label?.textContent || !this.#target || !this.#width || !this.#viewport) return;
    const {x, y} = this.#map.project([this.#target.lng, this.#target.lat]);
    const top = (this.#scene.camera.cameraPadding?.top ?? Number.NEGATIVE_INFINITY) - UNDER_HEADER;
    const covered = y - FOOT - this.#height < top + (this.#outside ? AGAIN : 0);
    const shift = covered ? null : labelShift(x, this.#viewport, this.#width);
    const outside = shift === null;
    if (outside !== this.#outside) {
      this.#outside = outside;
      label.toggleAttribute('data-off-map', outside);
    }
    if (shift === null || shift === this.#shift) return;
    this.#shift = shift;
    label.style.setProperty('--flag-label-shift', `${shift}px`);
  }

  #watchSizes(label: HTMLElement): void {
    const {element} = this.#scene;
    if (typeof ResizeObserver === 'undefined' || !element) return;
    const sizes = new ResizeObserver(reports => {
      for (const {target, contentRect, borderBoxSize} of reports) {
        if (target === element) {
          this.#viewport = contentRect.width;
          const room = Math.max(1, contentRect.width - 2 * DESTINATION_LABEL_MARGIN);
          label.style.setProperty('--flag-label-max', `${room}px`);
        } else if (!this.#outside) {
          // a hidden label has none
          this.#width = borderBoxSize?.[0]?.inlineSize ?? label.offsetWidth;
          this.#height = borderBoxSize?.[0]?.blockSize ?? label.offsetHeight;
        }
      }
      this.placeLabel();
    });
    sizes.observe(element);
    sizes.observe(label, {box: 'border-box'});
    const place = () => this.placeLabel();
    this.#map.on('move', place);
    this.#map.once('remove', () => {
      sizes.disconnect();
      this.#map.off('move', place);
    });
  }

  // ── Waiting for its route ──────────────────────────────────────────────────────────────────────────────────────

  /** Keeps the flag from sight until its route has been drawn. */
  hold(): void {
    this.#stopAnimations();
    if (this.#flag) this.#flag.dataset['flag'] = 'held';
  }

  /** The search is over: what pulsed around the place gathers there. */
  collapseRing(): void {
    if (this.#flag) this.#flag.dataset['ring'] = 'collapse';
  }

  /** Stands it up again; `animate` lets it grow out of the ground. */
  release(animate: boolean): void {
    this.#stopAnimations();
    if (!this.#flag) return;
    delete this.#flag.dataset['flag'];
    const motion = mapMotion();
    if (animate && !motion.reduced && motion.allows('reveal')) this.#grow(this.#flag, motion);
  }

  #grow(flag: HTMLElement, {ms, easing}: ReturnType<typeof mapMotion>): void {
    const [surface, pop] = [ms('surface'), ms('pop')];
    const delay = Math.round(surface * 0.5);
    const animate = (name: string, frames: Keyframe[], timing: KeyframeAnimationOptions) => {
      const animation = flag.querySelector(`.mobility-flag-${name}`)?.animate?.(frames, {fill: 'backwards', ...timing});
      if (animation) this.#animations.push(animation);
    };
    animate('stalk', [{scale: '1 0'}, {scale: '1 1'}], {duration: surface, easing: easing('response')});
    for (const name of ['head', 'label']) {
      animate(name, [{scale: 0.6}, {scale: 1}], {duration: pop, delay, easing: easing('pop')});
      const fade = {duration: Math.round(pop * 0.5), delay, easing: easing('response')};
      animate(name, [{opacity: 0}, {opacity: 1}], fade);
    }
  }

  #stopAnimations(): void {
    for (const animation of this.#animations) animation.cancel();
    this.#animations = [];
  }
}

function part(className: string): HTMLElement {
  const element = document.createElement('div');
  element.className = className;
  return element;
}
