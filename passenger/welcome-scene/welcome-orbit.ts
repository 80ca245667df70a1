// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
const DECIDED = 6; // px after which a finger's direction counts
const KEY_STEP = 8;

interface OrbitState {
  /** Degrees, within the limit to both sides. */
  offset: number;
  canTurnLeft: boolean;
  canTurnRight: boolean;
}

interface Press {
  id: number;
  x: number;
  y: number;
  primary?: boolean;
  button?: number;
}

interface Move {
  id: number;
  x: number;
  y: number;
  /** Of the view, in the same unit. */
  width: number;
}

interface Drag {
  id: number;
  x: number;
  y: number;
  offset: number;
  claimed: boolean;
}

interface OrbitOptions {
  limit?: number;
  onChange?(state: OrbitState): void;
}

/** How far a passenger has turned the view, by finger or keys. Whoever owns the camera decides what it does with it. */
export function createPortraitOrbit({limit = 28, onChange}: OrbitOptions = {}) {
  let offset = 0;
  let drag: Drag | null = null;

  const state = (): OrbitState => ({offset, canTurnLeft: offset > -limit, canTurnRight: offset < limit});

  function setView(value: number): OrbitState {
    if (!Number.isFinite(value)) return state();
    const next = Math.min(limit, Math.max(-limit, value));
    if (next !== offset) {
      offset = next;
      onChange?.(state());
    }
    return state();
  }

  return {
    state,
    setView,
    turn: (difference: number) => setView(offset + difference),
    resetView: () => setView(0),

    begin({id, x, y, primary = true, button = 0}: Press): boolean {
      if (drag || !primary || button !== 0 || !Number.isFinite(x) || !Number.isFinite(y)) return false;
      drag = {id, x, y, offset, claimed: false};
      return true;
    },

    /** A finger that goes up or down first scrolls the page, and keeps doing so. */
    move({id, x, y, width}: Move): {claimed: boolean} {
      if (drag?.id !== id || ![x, y, width].every(Number.isFinite) || width <= 0) return {claimed: false};
      const [dx, dy] = [x - drag.x, y - drag.y];
      if (!drag.claimed) {
        const [across, along] = [Math.abs(dx), Math.abs(dy)];
        if (along > DECIDED && along > across) {
          drag = null;
          return {claimed: false};
        }
        if (across < DECIDED || across <= along) return {claimed: false};
        drag.claimed = true;
      }
      setView(drag.offset - (dx / width) * 2 * limit);
      return {claimed: true};
    },

    /** Answers whether the drag turned the view, so that its end is no tap. */
    end(id: number): boolean {
      if (drag?.id !== id) return false;
      const {claimed} = drag;
      drag = null;
      return claimed;
    },

    cancel() {
      drag = null;
    },

    key(name: string): boolean {
      if (name === 'ArrowLeft') setView(offset - KEY_STEP);
      else if (name === 'ArrowRight') setView(offset + KEY_STEP);
      else if (name === 'Home') setView(0);
      else return false;
      return true;
    },
  };
}
