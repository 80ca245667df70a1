import {readFileSync} from 'node:fs';
import {parseAst} from 'vitest/node';

/** Stands where a text takes in a value. */
export const VALUE = '\uE000';

const CYRILLIC = /[А-я]/;
const ATTRIBUTE = /\s(?:aria-label|placeholder|title|alt|data-comment)="([^"]*)"/g;

/** The texts that a piece of markup shows or speaks; each stands in a node or an attribute of its own. */
export function textsOfMarkup(markup: string): string[] {
  const page = markup.replace(/<!--.*?-->|<(script|style)\b.*?<\/\1>/gs, '');
  const spoken = [...page.matchAll(ATTRIBUTE)].map(([, text = '']) => text);
  return [...page.split(/<[^>]*>/), ...spoken].filter(text => CYRILLIC.test(text));
}

interface Node {
  type: string;
  [property: string]: unknown;
}

const isNode = (value: unknown): value is Node => typeof value === 'object' && value !== null && 'type' in value;

/** The Bulgarian texts in a source file, each as a reader may get to see it, with `VALUE` for what is filled in. */
export function textsOfSource(path: string): Set<string> {
  const texts = new Set<string>();

  function visit(value: unknown): void {
    if (Array.isArray(value)) value.forEach(visit);
    if (!isNode(value) || value.type === 'TSLiteralType') return;
    const wording = wordingOf(value);
    if (!wording) {
      Object.values(value).forEach(visit);
      return;
    }
    for (const text of wording.texts) for (const shown of shownOf(text)) texts.add(shown);
    wording.values.forEach(visit);
  }

  visit(parseAst(readFileSync(path, 'utf8'), {lang: 'ts'}));
  return texts;
}

const shownOf = (text: string) => {
  if (/<[a-z!/]/.test(text)) return textsOfMarkup(text);
  return CYRILLIC.test(text) ? [text] : [];
};

interface Wording {
  /** One text, or one for each way through the conditions inside. */
  texts: string[];
  /** The expressions whose values are filled in. */
  values: unknown[];
}

const filledIn = (node: unknown): Wording => ({texts: [VALUE], values: [node]});

/** What an expression of literals says; null for any other expression. */
function wordingOf(node: unknown): Wording | null {
  if (!isNode(node)) return null;
  if (node.type === 'Literal') return typeof node['value'] === 'string' ? {texts: [node['value']], values: []} : null;
  if (node.type === 'BinaryExpression') {
    return node['operator'] === '+' ? joined([partOf(node['left']), partOf(node['right'])]) : null;
  }
  if (node.type !== 'TemplateLiteral') return null;

  const pieces = (node['quasis'] as {value: {cooked: string}}[]).map(({value}) => value.cooked);
  const values = node['expressions'] as unknown[];
  const markup = pieces.some(piece => /<[a-z/]/.test(piece)); // what goes in there makes texts of its own
  return joined(
    pieces.flatMap((piece, at) => {
      const said = {texts: [piece], values: []};
      if (at === values.length) return [said];
      return [said, markup ? filledIn(values[at]) : partOf(values[at])];
    }),
  );
}

function partOf(node: unknown): Wording {
  if (!isNode(node) || node.type !== 'ConditionalExpression') return wordingOf(node) ?? filledIn(node);
  const [one, other] = [partOf(node['consequent']), partOf(node['alternate'])];
  return {texts: [...one.texts, ...other.texts], values: [node['test'], ...one.values, ...other.values]};
}

function joined(parts: Wording[]): Wording {
  return {
    texts: parts.reduce<string[]>((starts, {texts}) => starts.flatMap(start => texts.map(text => start + text)), ['']),
    values: parts.flatMap(({values}) => values),
  };
}
