/**
 * Fills a list with pieces of markup, one element each, and leaves alone what stands there already: only the new is read
 * aloud, and what has the focus keeps it.
 */
export function createPainter(box: HTMLElement) {
  let painted: string[] = [];
  return function paint(pieces: string[]): boolean {
    const differs = pieces.findIndex((piece, at) => piece !== painted[at]);
    const from = differs < 0 ? pieces.length : differs;
    if (from === painted.length && from === pieces.length) return false;
    while (box.children.length > from) box.lastElementChild?.remove();
    if (from === 0) box.replaceChildren();
    box.insertAdjacentHTML('beforeend', pieces.slice(from).join(''));
    painted = pieces;
    return true;
  };
}
