const ATTRIBUTES = ['aria-label', 'placeholder', 'title', 'alt'] as const;
type Slot = 'text' | (typeof ATTRIBUTES)[number];

/** What the page wrote into a slot, and what stands there in its place. */
interface Rendering {
  source: string;
  rendered: string;
}

const MAP_CANVAS = 'canvas.maplibregl-canvas';
/** Left as written, with everything inside: marked areas, code, edited text, and what the maps draw. */
const SKIPPED = [
  '[data-i18n-skip]',
  'script',
  'style',
  '[contenteditable]',
  '.maplibregl-canvas',
  '.maplibregl-marker',
  '.leaflet-pane',
].join();
const CYRILLIC = /[А-я]/;

/**
 * Keeps the page's texts in the language that `t` speaks at the moment. It remembers what the page itself wrote, so
 * that going back restores it exactly, and takes its own writes for what they are when the watcher reports them.
 */
export function createLiveTranslation(t: (text: string) => string, english: () => boolean) {
  /** A node that once had a rendering keeps its table: whatever is written there later is looked at again. */
  const tables = new WeakMap<Node, Map<Slot, Rendering>>();
  let watcher: MutationObserver | null = null;

  function translateSlot(node: Text | Element, slot: Slot): void {
    if (slot === 'text' && node.parentElement instanceof HTMLTextAreaElement) return; // the passenger's own words
    const value = node instanceof Element ? node.getAttribute(slot) : node.data;
    if (!value) return;
    const table = tables.get(node);
    if (!table && !CYRILLIC.test(value)) return;

    const known = table?.get(slot);
    const ours = known?.rendered === value;
    if (ours && english()) return;
    const source = ours ? known.source : value;
    const rendered = t(source);
    if (rendered !== value) {
      if (node instanceof Element) node.setAttribute(slot, rendered);
      else node.data = rendered;
    }
    if (rendered === source) table?.delete(slot);
    else if (table) table.set(slot, {source, rendered});
    else tables.set(node, new Map([[slot, {source, rendered}]]));
  }

  function translateAttributes(element: Element): void {
    for (const name of ATTRIBUTES) translateSlot(element, name);
  }

  function translateTree(root: Node): void {
    const place = root instanceof Element ? root : root.parentElement;
    if (!place) return;
    if (place.closest(SKIPPED)) {
      if (place.matches(MAP_CANVAS)) translateSlot(place, 'aria-label');
      return;
    }
    if (root instanceof Text) translateSlot(root, 'text');
    if (!(root instanceof Element)) return;

    translateAttributes(root);
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, node =>
      node instanceof Element && node.matches(SKIPPED) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT,
    );
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      if (node instanceof Element) translateAttributes(node);
      else if (node instanceof Text) translateSlot(node, 'text');
    }
    for (const canvas of root.querySelectorAll(MAP_CANVAS)) translateSlot(canvas, 'aria-label');
  }

  function follow(changes: MutationRecord[]): void {
    const changed = new Set<Node>();
    for (const {type, target, attributeName, addedNodes} of changes) {
      if (!target.isConnected) continue;
      if (type === 'attributes' && target instanceof Element) {
        const translated = !target.closest(SKIPPED) || (attributeName === 'aria-label' && target.matches(MAP_CANVAS));
        if (translated) translateSlot(target, attributeName as Slot);
      } else if (type === 'characterData') {
        changed.add(target);
      }
      for (const node of addedNodes) if (node.isConnected) changed.add(node);
    }
    for (const node of changed) if (!coveredByAncestor(node, changed)) translateTree(node);
  }

  /** Translates whatever appears or changes under `root`, before it is drawn. */
  function watch(root: Node): void {
    watcher ??= new MutationObserver(follow);
    watcher.disconnect();
    watcher.observe(root, {
      subtree: true,
      childList: true,
      characterData: true,
      attributes: true,
      attributeFilter: [...ATTRIBUTES],
    });
  }

  return {translateSlot, translateTree, watch, unwatch: () => watcher?.disconnect()};
}

function coveredByAncestor(node: Node, changed: ReadonlySet<Node>): boolean {
  for (let parent = node.parentElement; parent; parent = parent.parentElement) if (changed.has(parent)) return true;
  return false;
}
