import {readFileSync} from 'node:fs';
import {join} from 'node:path';
import {build as bundle} from 'esbuild';
import {pageMarkup} from './page-markup.ts';
import {PAGE_SCRIPTS, PAGE_STYLES, ROOT} from './page-scripts.ts';

/**
 * What differs from one deployment to the next. None has a default: a released page hides the line that shows a
 * missing one, and while developing an example stands in its place.
 */
const SETTINGS = {
  'dispatch-phone': {variable: 'DISPATCH_PHONE', example: '+35932000000'},
  'dispatch-phone-shown': {variable: 'DISPATCH_PHONE_SHOWN', example: '032 000 000'},
  'contact-email': {variable: 'CONTACT_EMAIL', example: 'hello@example.com'},
  'review-page': {variable: 'REVIEW_PAGE', example: 'https://example.com/reviews'},
  'aerial-photographer': {variable: 'AERIAL_PHOTOGRAPHER', example: ''},
};

type Setting = keyof typeof SETTINGS;

/**
 * The page, with everything filled in that the source names in double braces. `version` stands for the release;
 * `moduleParts` tells each module's files, for a browser that has to fetch them again.
 */
export async function pageDocument({
  version,
  release,
  moduleParts = '',
}: {
  version: string;
  release: boolean;
  moduleParts?: string;
}): Promise<string> {
  const inline = {
    'install-link': await inlineScript('passenger/head/install-link.ts'),
    'early-english': await inlineScript('passenger/head/early-english.ts'),
    'early-map': await inlineScript('passenger/head/early-map.ts'),
  };
  // Browsers leave a link alone whose `rel` they don't know; it marks the place of a sheet that comes soon.
  const styles = PAGE_STYLES.map(({path, soon}) => `<link rel="${soon ? 'soon-' : ''}stylesheet" href="${path}">`);
  const scripts = PAGE_SCRIPTS.map(({path, soon}) =>
    soon ? `<link rel="soon-script" href="${path}">` : `<script defer src="${path}"></script>`,
  );

  return pageMarkup(ROOT)
    .replace(/ data-setting="([\w-]+)"/g, (_, name: Setting) => (setting(name, release) ? '' : ' hidden'))
    .replace(/\{\{([\w-]+)(?: ([^}]+))?\}\}/g, (place, kind: string, argument = '') => {
      switch (kind) {
        case 'release':
          return version;
        case 'installed-web':
          return offlineStart() ? '' : 'data-installed-web';
        case 'module-parts':
          return moduleParts;
        case 'styles':
          return styles.join('\n  ');
        case 'scripts':
          return scripts.join('\n  ');
        case 'install-link':
        case 'early-english':
        case 'early-map':
          return inline[kind];
        case 'icon':
          return `<svg class="icon" aria-hidden="true"><use href="/shared/icons.svg#${argument}"/></svg>`;
        case 'wordmark':
          return `<svg class="mark" aria-hidden="true"><use href="/shared/icons.svg#mark"/></svg><span aria-hidden="true"><b>Острел</b> такси${argument && `<small>${argument}</small>`}</span>`;
        case 'drawing':
          return readFileSync(join(ROOT, 'passenger', argument), 'utf8').trim();
        case 'setting':
          return escaped(setting(argument as Setting, release));
        default:
          throw new Error(`The page names ${place}, which nothing fills.`);
      }
    });
}

export function pageSettings(release: boolean): string[] {
  return [...(Object.keys(SETTINGS) as Setting[]).map(name => setting(name, release)), String(offlineStart())];
}

/** A page without the mark of the installed client has the browser keep it for a start without a network. */
const offlineStart = () => process.env['OFFLINE_START'] === '1';

function setting(name: Setting, release: boolean): string {
  const known = SETTINGS[name];
  if (!known) throw new Error(`The page names the setting ${name}, which does not exist.`);
  return process.env[known.variable] ?? (release ? '' : known.example);
}

function escaped(text: string): string {
  return text.replace(/[&<>"']/g, sign => `&#${sign.charCodeAt(0)};`);
}

/** A script that must run before the first paint stands in the page itself. */
async function inlineScript(source: string): Promise<string> {
  const {outputFiles} = await bundle({
    entryPoints: [join(ROOT, source)],
    bundle: true,
    minify: true,
    format: 'iife',
    target: 'es2022',
    charset: 'utf8',
    write: false,
  });
  return (outputFiles[0]?.text ?? '').trim().replaceAll('</', '<\\/');
}
