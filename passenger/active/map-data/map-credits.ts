/** Who is named for what the renderer's full credits contain. */
const CREDITS: [mentions: RegExp, name: string][] = [
  [/OpenStreetMap/i, '© OpenStreetMap'],
  [/Министерство на земеделието и храните|Ministry of Agriculture and Food/i, '© МЗХ'],
  [/OpenAerialMap/i, '© OpenAerialMap'],
  [/TomTom/i, '© TomTom'],
  [/Copernicus/i, 'Copernicus'],
  [/АГКК/i, 'АГКК'],
  [/Overture/i, 'Overture'],
  [/OpenMapTiles/i, '© OpenMapTiles'],
];

/**
 * Matching names come out in the order of the table, not of the text. "TomTom, OpenStreetMap"
 * gives "© OpenStreetMap · © TomTom". A text that matches no row is returned trimmed, so an
 * unknown source is still credited, and a blank text gives an empty string.
 */
export function shortMapCredits(text: string): string {
  // The photographs may be credited to their photographer alone.
  const photographer = document.documentElement.dataset['aerialPhotographer'];
  // The first operand keeps an absent or empty name out, since every text includes the empty
  // string.
  const isPhotographed = photographer && text.toLowerCase().includes(photographer.toLowerCase());
  const mentioned = isPhotographed ? `${text} OpenAerialMap` : text;
  // The patterns carry no `g` flag, so `test` keeps no position between calls and the shared table
  // can be reused.
  const names = CREDITS.filter(([mentions]) => mentions.test(mentioned)).map(([, name]) => name);
  return names.join(' · ') || text.trim();
}

const NOTICE_SEEN = 'kx_map_sources_seen_v1';
const NOTICE_MS = 5000;

/** Holds for the page where the device refuses storage. */
let noticeSeen = false;
/**
 * Numbers the link ids, so that `aria-controls` stays unambiguous when a page holds several maps.
 */
let lines = 0;

export interface MapCreditLine {
  line: HTMLElement;
  destroy(): void;
}

/**
 * A small button in place of the renderer's credits. It introduces the map's source once per device, and opens the
 * short names of everything that is drawn. `native` is where the renderer keeps writing the full credits.
 */
export function mapCreditLine(native: HTMLElement, mapContainer: HTMLElement): MapCreditLine {
  const page = mapContainer.ownerDocument;
  const line = page.createElement('div');
  line.className = 'maplibregl-ctrl map-credit-line';
  const link = page.createElement('a');
  link.id = `map-source-list-${++lines}`;
  link.href = '/shared/maps/credits.html';
  link.target = '_blank';
  link.rel = 'noopener';
  const button = page.createElement('button');
  button.type = 'button';
  button.setAttribute('aria-label', 'Източници на картата');
  button.setAttribute('aria-controls', link.id);
  const glyph = page.createElement('span');
  glyph.setAttribute('aria-hidden', 'true');
  glyph.textContent = 'i';
  button.append(glyph);
  line.append(button, link);

  let mode: 'closed' | 'intro' | 'open' = 'closed';
  let credits = shortMapCredits(native.textContent ?? '');
  let onScreen = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let shown = '';

  const ended = new AbortController();
  const listening = {signal: ended.signal};
  // Credits may be written long after the button exists. An open list is redrawn at once, and
  // otherwise the new text may be what first allows the introduction.
  const written = new MutationObserver(() => {
    credits = shortMapCredits(native.textContent ?? '');
    if (mode === 'open') render();
    else considerNotice();
  });
  written.observe(native, {childList: true, characterData: true, subtree: true});
  const seen = new IntersectionObserver(reports => {
    // One batch can hold several crossings, and the last report is the current state.
    onScreen = reports.at(-1)?.isIntersecting ?? false;
    considerNotice();
  });
  // The button is watched because the link is hidden while closed and would then never intersect.
  seen.observe(button);

  page.addEventListener('visibilitychange', considerNotice, listening);
  button.addEventListener('click', () => (mode === 'closed' ? show('open') : close()), listening);
  line.addEventListener('keydown', closeOnEscape, listening);
  // Capture lets these be heard even where a handler further down stops the event.
  for (const touch of ['pointerdown', 'wheel', 'keydown']) {
    mapContainer.addEventListener(touch, mapTouched, {...listening, capture: true, passive: true});
  }
  render();
  return {line, destroy};

  function render() {
    const text = mode === 'intro' ? '© OpenStreetMap' : credits || 'Картографски данни';
    // Credits are often rewritten with the same text, and this leaves the page untouched unless
    // the mode or the wording differs.
    if (shown === `${mode} ${text}`) return;
    shown = `${mode} ${text}`;
    link.textContent = text;
    link.setAttribute('aria-label', `${text}. Източници и лицензи на картата`);
    link.hidden = mode === 'closed';
    button.setAttribute('aria-expanded', String(mode !== 'closed'));
  }

  function show(next: typeof mode) {
    mode = next;
    render();
  }

  function considerNotice() {
    if (mode === 'open') return;
    if (onScreen && !page.hidden && /openstreetmap/i.test(credits) && !wasNoticeSeen()) {
      // `??=` keeps a running countdown, so repeated events cannot stretch the five seconds.
      timer ??= setTimeout(close, NOTICE_MS);
      show('intro');
      return;
    }
    // An introduction cut short by a hidden page or by scrolling away is not remembered, and gets
    // its full time again later.
    stopTimer();
    show('closed');
  }

  function close() {
    // This must read the mode before `show` changes it.
    if (mode === 'intro') rememberNotice();
    stopTimer();
    // Focus is read before the link is hidden, because hiding a focused element loses the reader's
    // place.
    const focused = page.activeElement === link;
    show('closed');
    if (focused) button.focus();
  }

  function closeOnEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape' || mode === 'closed') return;
    event.stopPropagation();
    close();
    button.focus();
  }

  function mapTouched(event: Event) {
    if (mode === 'intro' && !line.contains(event.target as Node | null)) close();
  }

  function stopTimer() {
    clearTimeout(timer);
    timer = undefined;
  }

  function destroy() {
    stopTimer();
    written.disconnect();
    seen.disconnect();
    ended.abort();
    line.remove();
  }
}

function wasNoticeSeen(): boolean {
  try {
    noticeSeen ||= localStorage.getItem(NOTICE_SEEN) === '1';
  } catch {
    // The page's own note counts.
  }
  return noticeSeen;
}

function rememberNotice() {
  // Set before storage is tried, so a throwing `setItem` still leaves the notice seen for this
  // page.
  noticeSeen = true;
  try {
    localStorage.setItem(NOTICE_SEEN, '1');
  } catch {
    // The page's own note counts.
  }
}
