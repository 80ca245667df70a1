/** Keeps the screen in the part of the window that the on-screen keyboard leaves free. */
export function createKeyboardRoom(root: HTMLElement, shown: () => boolean) {
  let known = '';
  let waiting = false;

  function measure() {
    waiting = false;
    if (!shown()) return;
    const inner = window.innerHeight || 0;
    const height = Math.round(
      Math.max(240, Math.min(inner || 10_000, window.visualViewport?.height ?? (inner || 800))),
    );
    const keyboard = (inner || height) - height > 120; // px; less than that is a browser's bar
    if (known === `${height} ${keyboard}`) return;
    known = `${height} ${keyboard}`;
    root.style.setProperty('--identity-height', `${height}px`);
    root.dataset['authKeyboard'] = String(keyboard);
    const field = document.activeElement;
    if (field instanceof HTMLInputElement && root.contains(field)) field.scrollIntoView({block: 'nearest'});
  }

  return function queue() {
    if (waiting) return;
    waiting = true;
    requestAnimationFrame(measure);
  };
}
