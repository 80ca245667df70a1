import {englishByRule} from './rules.ts';

export type Dictionary = Readonly<Record<string, string>>;

/** The form in which the dictionary and the rules know a text: one ordinary space wherever there is white space. */
export const keyOf = (text: string) => text.trim().replace(/\s+/g, ' ');

/**
 * Gives the English of whole texts: the dictionary's, else that of the first rule that fits. White space around a text
 * stays; a text that is not known stays as it is.
 */
export function createTranslator(dictionary: Dictionary) {
  return function translate(text: string): string {
    const core = text.trim();
    const key = keyOf(core);
    if (!key) return text;
    const english = Object.hasOwn(dictionary, key) ? dictionary[key] : englishByRule(key, translate);
    if (english == null) return text;
    const start = text.indexOf(core);
    return text.slice(0, start) + english + text.slice(start + core.length);
  };
}
