/** A new element with its children. Texts from the server become text nodes this way, never markup. */
export function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  properties: Partial<HTMLElementTagNameMap[Name]>,
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Name] {
  const created = Object.assign(document.createElement(name), properties);
  created.append(...children);
  return created;
}

/** The same element with empty data attributes by which others find it. */
export function marked<Made extends HTMLElement>(made: Made, ...names: string[]): Made {
  for (const name of names) made.dataset[name] = '';
  return made;
}
