import {readdirSync} from 'node:fs';
import {join} from 'node:path';
import {expect, test} from 'vitest';
import {pageDocument} from '../../build/page-document.ts';
import {ROOT} from '../../build/page-scripts.ts';
import {createTranslator, keyOf} from '../passenger-language/translator.ts';
import {ENGLISH} from './english.ts';
import {textsOfMarkup, textsOfSource, VALUE} from './written-texts.fixture.ts';

const CYRILLIC = /[А-я]/;
const translate = createTranslator(ENGLISH);

/** Bulgarian in the sources that no passenger reads on the page: data, what is compared with, other clients' texts. */
const NOT_SHOWN = {
  folders: [
    'passenger/passenger-english',
    'passenger/passenger-language',
    'shared/maps/data',
    'shared/operation-reason-picker',
    'shared/operational-search',
    'shared/device-presentation',
    'shared/local-review',
    'shared/ta100-protocol',
    'local-service/city',
    'local-service/demonstration',
    'local-service/rides/fleet',
    'local-service/identity/browser-consent',
    'local-service/identity/legal',
    'local-service/control',
    'local-service/staff',
    'local-service/town',
  ],
  texts: [
    'Ostrel / Диспечерска улична карта',
    'Цар Борис III Обединител', // a street whose name is shortened on the map
    'Цар Борис III',
    'бул.',
    'ул.',
    `${VALUE} поръчки`, // the dispatcher's map
    `Пристигане около ${VALUE} ·`, // the start of "… · Запазена до …"
  ],
};

/** What may be filled into a text: nothing, a number, a time, a distance, a name, a kind of map. */
const EXAMPLES = ['', '5', '12:05', '2,5 км', 'Ana', '3D'];

/** A text with every value filled in, in every way. */
function filled(text: string): string[] {
  if (!text.includes(VALUE)) return [text];
  return EXAMPLES.flatMap(example => filled(text.replace(VALUE, example)));
}

const known = (text: string) =>
  NOT_SHOWN.texts.includes(keyOf(text)) || filled(text).some(example => !CYRILLIC.test(translate(example)));

const sources = ['passenger', 'shared', 'local-service']
  .flatMap(folder => readdirSync(join(ROOT, folder), {recursive: true}).map(file => `${folder}/${file}`))
  .filter(path => path.endsWith('.ts') && !/\.(test|fixture)\.ts$/.test(path))
  .filter(path => !NOT_SHOWN.folders.some(folder => path.startsWith(folder)));

test('every Bulgarian text of the page and its scripts has an English one', async () => {
  const missing: string[] = [];
  const look = (place: string, texts: Iterable<string>) => {
    for (const text of texts) if (!known(text)) missing.push(`${place}: ${keyOf(text).replaceAll(VALUE, '…')}`);
  };
  look('passenger/index.html', textsOfMarkup(await pageDocument({version: '', release: false})));
  for (const path of sources) look(path, textsOfSource(join(ROOT, path)));

  expect(missing, 'add these to passenger/passenger-english/english.ts').toEqual([]);
});

test('every entry can be found, and is in English', () => {
  const wrong = Object.entries(ENGLISH).filter(
    ([text, english]) => keyOf(text) !== text || !CYRILLIC.test(text) || !english.trim() || CYRILLIC.test(english),
  );
  expect(wrong).toEqual([]);
});
