import type {LiveTextOptions} from './contract.ts';
import {animate, canAnimate} from './element-motion.ts';
import type {Timing} from './springs.ts';

/** One place of a value that changes: the character that goes and the one that comes. */
export interface Change {
  old: string;
  next: string;
}

/**
 * The new text as a row of unchanged runs and changed characters, aligned at the end, where numbers are counted
 * from. With more than four changes the whole value changes in one piece.
 */
export function changedParts(old: string, next: string): (string | Change)[] {
  const before = [...old];
  const after = [...next];
  const length = Math.max(before.length, after.length);
  const at = (characters: string[], i: number) => characters[i - (length - characters.length)] ?? '';

  const parts: (string | Change)[] = [];
  let changes = 0;
  let run = '';
  for (let i = 0; i < length; i++) {
    const change = {old: at(before, i), next: at(after, i)};
    if (change.old === change.next) {
      run += change.next;
      continue;
    }
    changes++;
    if (!change.next) continue; // the value got shorter: this character just goes
    if (run) parts.push(run);
    run = '';
    parts.push(change);
  }
  if (run) parts.push(run);
  return changes > 4 ? [{old, next}] : parts;
}

const digits = (text: string) => Number(text.replace(/\D/g, ''));

export function rollsDown(old: string, next: string, trend: LiveTextOptions['trend'] = 'auto'): boolean {
  return trend === 'down' || (trend === 'auto' && digits(next) < digits(old));
}

const ANNOUNCING = ['status', 'alert', 'log', 'timer'];

function isLive(element: Element): boolean {
  return element.hasAttribute('aria-live') || ANNOUNCING.includes(element.getAttribute('role') ?? '');
}

function span(className: string, text = '', hidden = false): HTMLElement {
  const element = document.createElement('span');
  element.className = className;
  element.textContent = text;
  if (hidden) element.setAttribute('aria-hidden', 'true');
  return element;
}

/** The character or phrase that leaves; it lies inside the one that comes and moves along with it. */
function leaving(className: string, text: string): HTMLElement {
  const element = document.createElement('i');
  if (className) element.className = className;
  element.textContent = text;
  return element;
}

interface Shown {
  text: string;
  animations: Animation[];
}

interface Layer {
  element: HTMLElement;
  /** Starts the layer's animations once it stands in the page. */
  start(): (Animation | null)[];
}

interface LiveTextRuntime {
  on(): boolean;
  timing: Pick<Timing, 'ms' | 'easing'>;
  low(): boolean;
}

/**
 * Texts that change while the passenger watches. What moves is hidden from assistive technology, which hears each
 * new value once, from a text of its own.
 */
export function createLiveText({on, timing: {ms, easing}, low}: LiveTextRuntime) {
  const texts = new WeakMap<Element, Shown>();

  const shownText = (element: Element) =>
    texts.get(element)?.text ?? element.querySelector(':scope > .kv-live')?.textContent ?? element.textContent ?? '';

  function change(
    element: Element | null | undefined,
    value: unknown,
    options: LiveTextOptions,
    layerFor: (old: string, next: string) => Layer | null,
  ) {
    if (!element) return;
    const text = String(value ?? '');
    const old = shownText(element);
    if (text === old) return;

    const live = options.live ?? isLive(element);
    if (options.label !== undefined && !live) element.setAttribute('aria-label', options.label);
    const layer = options.instant || !canAnimate(element) || !on() ? null : layerFor(old, text);
    if (!layer) {
      settle(element, text, live);
      return;
    }

    stop(element);
    const spoken = live ? element.querySelector(':scope > .kv-live') : null;
    if (spoken) {
      keepOnly(element, spoken);
      spoken.textContent = text;
      element.append(layer.element);
    } else {
      element.replaceChildren(span('kv-live', text), layer.element);
    }

    const animations = layer.start();
    const running = animations.filter(animation => animation !== null);
    const shown = {text, animations: running};
    texts.set(element, shown);
    if (running.length < animations.length) {
      settle(element, text, live);
      return;
    }
    const end = () => {
      clearTimeout(deadline);
      if (texts.get(element) === shown) settle(element, text, live);
    };
    const deadline = setTimeout(end, ms('surface') + 2 * ms('stagger') + 80);
    Promise.all(running.map(({finished}) => finished)).then(end, () => {});
  }

  function stop(element: Element) {
    for (const animation of texts.get(element)?.animations ?? []) animation.cancel();
  }

  function settle(element: Element, text: string, live: boolean) {
    const announced = texts.get(element)?.text === text; // while it moved; it may stand there translated
    stop(element);
    texts.set(element, {text, animations: []});
    if (!live) {
      element.textContent = text;
      return;
    }
    const spoken = element.querySelector(':scope > .kv-live') ?? span('kv-live', text);
    const visible = element.querySelector(':scope > .kv-text') ?? span('kv-text', '', true);
    keepOnly(element, spoken, visible);
    if (!announced && spoken.textContent !== text) spoken.textContent = text;
    visible.textContent = text;
  }

  function rollLayer(old: string, next: string, trend: LiveTextOptions['trend']): Layer {
    const down = rollsDown(old, next, trend);
    const element = span('kv-roll', '', true);
    const boxes: {inner: HTMLElement; gone: HTMLElement; rolls: boolean}[] = [];
    for (const part of changedParts(old, next)) {
      if (typeof part === 'string') {
        element.append(part);
        continue;
      }
      const rolls = /\d/.test(part.old + part.next);
      const inner = document.createElement('span');
      const gone = leaving(rolls ? (down ? 'kv-below' : 'kv-above') : 'kv-over', part.old);
      inner.append(part.next, gone);
      const box = span('kv-roll-box');
      box.append(inner);
      element.append(box);
      boxes.push({inner, gone, rolls});
    }

    const step = low() ? 0 : ms('stagger') / 2;
    return {
      element,
      start: () =>
        boxes.flatMap(({inner, gone, rolls}, k) => {
          const delay = k * step;
          if (rolls) {
            const from = {translate: `0 ${down ? '-100%' : '100%'}`};
            return [animate(inner, [from], {duration: ms('surface'), easing: easing('surface'), delay})];
          }
          const fade = {duration: ms('effect'), easing: easing('effect'), delay};
          return [
            animate(gone, [{opacity: 1}, {opacity: 0}], {...fade, fill: 'both'}),
            animate(inner, [{opacity: 0}], fade),
          ];
        }),
    };
  }

  function swapLayer(old: string, next: string): Layer | null {
    if (!old) return null;
    const element = span('kv-swap', '', true);
    const coming = document.createElement('span');
    coming.textContent = next;
    const gone = leaving('', old);
    element.append(coming, gone);
    return {
      element,
      start: () => [
        animate(
          gone,
          [
            {opacity: 1, translate: '0 0'},
            {opacity: 0, translate: '0 -4px'},
          ],
          {
            duration: ms('exit'),
            easing: easing('exit'),
            fill: 'both',
          },
        ),
        animate(coming, [{opacity: 0, translate: '0 4px'}], {duration: ms('effect'), easing: easing('effect')}),
      ],
    };
  }

  return {
    /** Rolls the characters that changed, up when the value rises and down when it falls. */
    roll(element: Element | null | undefined, text: unknown, options: LiveTextOptions = {}) {
      change(element, text, options, (old, next) => rollLayer(old, next, options.trend));
    },
    /** Cross-fades the whole phrase. */
    swap(element: Element | null | undefined, text: unknown, options: LiveTextOptions = {}) {
      change(element, text, options, swapLayer);
    },
  };
}

/** Leaves these children in place, so that a live region is not announced again, and removes the others. */
function keepOnly(element: Element, ...children: Element[]) {
  for (const node of [...element.childNodes]) if (!children.includes(node as Element)) node.remove();
  for (const child of children) if (child.parentElement !== element) element.append(child);
}
