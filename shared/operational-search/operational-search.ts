/** Letters from а to я as people write them with Latin ones; ы and э stay as they are. */
const LATIN = new Map(
  Object.entries({
    а: 'a',
    б: 'b',
    в: 'v',
    г: 'g',
    д: 'd',
    е: 'e',
    ж: 'zh',
    з: 'z',
    и: 'i',
    й: 'y',
    к: 'k',
    л: 'l',
    м: 'm',
    н: 'n',
    о: 'o',
    п: 'p',
    р: 'r',
    с: 's',
    т: 't',
    у: 'u',
    ф: 'f',
    х: 'h',
    ц: 'ts',
    ч: 'ch',
    ш: 'sh',
    щ: 'sht',
    ъ: 'a',
    ь: 'y',
    ю: 'yu',
    я: 'ya',
    ѝ: 'i',
  }),
);

const clean = (value: unknown) =>
  String(value ?? '')
    .normalize('NFC')
    .toLowerCase()
    .trim()
    .replace(/\s+/g, ' ');

/** A text as it compares, whichever of the two scripts it was typed in. */
export function fold(value: unknown): string {
  return clean(value)
    .replace(/[а-яѝ]/g, letter => LATIN.get(letter) ?? letter)
    .normalize('NFD')
    .replace(/\p{M}/gu, '');
}

export const matches = (value: unknown, query: unknown): boolean => fold(value).includes(fold(query));

/** For ordering what matches, best first; a Bulgarian label comes before a Latin one that matches as well. */
export function rank(value: unknown, query: unknown): number {
  const [label, wanted] = [fold(value), fold(query)];
  if (!wanted) return 0;
  const at = label.indexOf(wanted);
  if (at < 0) return Number.POSITIVE_INFINITY;
  const place = label === wanted ? 0 : at === 0 ? 1 : 2;
  return place * 2 + (/[а-яѝ]/.test(clean(value)) ? 0 : 1);
}
