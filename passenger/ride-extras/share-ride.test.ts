// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../shared/page-scope.ts';
import {shareRide} from '../app/ride/ride-extras.ts';
import {settled} from '../app/shell.fixture.ts';
import {openAssigned, press} from './ride-extras.fixture.ts';

/**
 * The share and withdraw requests use one path and differ only in method, so every lookup below
 * names POST or DELETE.
 */
const SHARE = '/api/rides/r1/share';
const LOST = 'Връзката е прекъсната. Опитайте отново.';
const link = {url: '/share/k7', expires_at: '2026-06-01T12:00:00.000Z'};
/**
 * Takes the place of all three ways out, so a single assertion can read what was handed over.
 */
const given = vi.fn();
let opened: ReturnType<typeof openAssigned>;

beforeEach(() => {
  opened = openAssigned();
  vi.unstubAllGlobals();
  // A test puts this on page with Object.assign, which unstubAllGlobals does not undo.
  delete page.OstrelIOSPassenger;
});

const dialog = () => document.querySelector('#modal-holder dialog');
const button = (id: string) => document.getElementById(id) as HTMLButtonElement;

async function share(answer: unknown = link) {
  void shareRide();
  void shareRide(); // a second tap asks for nothing new
  await settled();
  await opened.request(SHARE, 'POST').answer(answer);
}

// The refused values are an absolute foreign address, a protocol-relative one, a scheme with no
// host and an empty string. Each must leave no dialog and one error.
test.each(['https://elsewhere.example/share/k7', '//elsewhere.example/share/k7', 'javascript:alert(1)', ''])(
  'a link to “%s” is refused',
  async url => {
    await share({...link, url});
    expect([dialog(), opened.toasts]).toEqual([null, [LOST]]);
  },
);

test.each([
  ['the phone’s own sheet', () => Object.assign(page, {OstrelIOSPassenger: {share: given}}), []],
  ['the browser’s sheet', () => vi.stubGlobal('navigator', {share: given}), []],
  [
    'the clipboard',
    () => vi.stubGlobal('navigator', {clipboard: {writeText: given}}),
    ['Линкът е копиран — изпрати го на близък човек.'],
  ],
])('the link goes out by %s', async (_, offer, toasts) => {
  offer();
  await share();
  press('share-copy');
  await settled();
  // The app's sheet and the clipboard get the bare link, the browser's sheet an object with title
  // and url; serialising the call lets one check fit all.
  expect(JSON.stringify(given.mock.lastCall)).toContain(`${location.origin}/share/k7`);
  // The one request is the POST, although share() taps twice.
  expect([opened.toasts, opened.requests.length]).toEqual([toasts, 1]);
});

test('a passenger who thinks better of it hears no error', async () => {
  vi.stubGlobal('navigator', {share: () => Promise.reject(new DOMException('Share canceled', 'AbortError'))});
  await share();
  press('share-copy');
  await settled();
  expect(opened.toasts).toEqual([]);
});

test('sharing has stopped when the server says so', async () => {
  await share();
  press('share-revoke');
  // This press finds the button disabled by the first, so only one DELETE goes out.
  press('share-revoke');
  await settled();
  await opened.request(SHARE, 'DELETE').answer(null);
  // A null answer counts as a failure, and the button comes back for another try.
  expect([opened.toasts, button('share-revoke').disabled]).toEqual([[LOST], false]);

  press('share-revoke');
  await settled();
  await opened.request(SHARE, 'DELETE').answer({ok: true});
  expect([opened.toasts.at(-1), dialog()]).toEqual(['Споделянето е спряно. Старият линк вече не работи.', null]);
  expect(opened.requests.map(({method}) => method)).toEqual(['POST', 'DELETE', 'DELETE']);
});
