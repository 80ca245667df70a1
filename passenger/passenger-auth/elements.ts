import {says} from '../../shared/shown-text.ts';
export type Elements = ReturnType<typeof createElements>;

/** The elements of one screen by id, each looked up once. What is already as asked is left alone. */
export function createElements(root: HTMLElement) {
  const found = new Map<string, HTMLElement | null>();

  function get<E extends HTMLElement = HTMLElement>(id: string): E | null {
    if (!found.has(id)) found.set(id, root.querySelector<HTMLElement>(`#${id}`));
    return found.get(id) as E | null;
  }

  return {
    get,
    all: <E extends HTMLElement = HTMLElement>(selector: string) => [...root.querySelectorAll<E>(selector)],

    show(id: string, shown: boolean) {
      const element = get(id);
      if (element && element.hidden === shown) element.hidden = !shown;
    },

    enable(id: string, able: boolean) {
      const control = get<HTMLButtonElement>(id);
      if (control && control.disabled === able) control.disabled = !able;
    },

    /** Sets a text; an element that is there only for its text shows exactly while it has one. */
    say(id: string, text: string, {hides = false} = {}) {
      const element = get(id);
      if (!element) return;
      if (!says(element, text)) element.textContent = text;
      if (hides && element.hidden !== !text) element.hidden = !text;
    },

    value: (id: string) => get<HTMLInputElement>(id)?.value ?? '',

    fill(id: string, value: string) {
      const field = get<HTMLInputElement>(id);
      if (field && field.value !== value) field.value = value;
    },
  };
}
