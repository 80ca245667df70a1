/*
 * Runs a whole worker on a simulated device and judges its cache by what that device ends up
 * holding. A test first sets how the server answers, then calls run to register the listeners,
 * then sends lifecycle events or requests, and at last looks at the disk and at the list of
 * questions asked. The device is new for each test, while its disk and its list live on through
 * repeated runs within one test.
 */
import {beforeEach, expect, test, vi} from 'vitest';
import {type Asked, createDevice, file, page, redirected, typeOf, VERSION} from './worker.fixture.ts';

const MIB = 1024 * 1024;
/**
 * The worker adds ?v= and the release to what it fetches, so a server that chooses by path has to
 * drop the query first.
 */
const pathOf = ({address}: Asked) => address.split('?')[0] ?? '';
const release = (asked: Asked, body: string | Uint8Array<ArrayBuffer> = page('hello')) =>
  file(body, {'Content-Type': typeOf(pathOf(asked))});

let device: ReturnType<typeof createDevice>;
beforeEach(() => {
  device = createDevice();
  device.server = async asked => release(asked);
});

const required = ['/', '/app.js', '/app.css'];

test('an installation keeps what a start needs, asked for without the visitor and past every other cache', async () => {
  device.run({required, optional: ['/later.js']});
  await device.send('install');
  expect(device.keeps()).toEqual(required);
  expect(device.asked.map(({address}) => address)).toEqual(required.map(path => `${path}?v=${VERSION}`));
  expect(device.asked[0]?.options).toMatchObject({credentials: 'omit', cache: 'reload'});
});

// The cases fail at different gates: no answer at all, then isPublic for status, privacy and
// redirect, hasRightType for the type, wholeBody for the length and isOfRelease for the digest.
// The capital in Private checks that the header is read without regard to case.
test.each<[string, () => Response | Promise<Response>]>([
  ['lost', () => Promise.reject(new TypeError('no network'))],
  ['missing', () => new Response('', {status: 404})],
  ['of the wrong type', () => file('', {'Content-Type': 'text/plain'})],
  ['meant for one visitor', () => file('', {'Content-Type': 'text/javascript', 'Cache-Control': 'Private, max-age=9'})],
  ['somewhere else', () => redirected(file('', {'Content-Type': 'text/javascript'}), '/login')],
  ['too large', () => file(new Uint8Array(2 * MIB + 1), {'Content-Type': 'text/javascript'})],
  ['of another release', () => file('other();', {'Content-Type': 'text/javascript'})],
])('an installation fails and leaves nothing behind when a file is %s', async (_, answer) => {
  const digests = {'/app.js': '0'.repeat(20)};
  device.server = async asked => (pathOf(asked) === '/app.js' ? answer() : release(asked));
  device.run({required, digests});
  await expect(device.send('install')).rejects.toThrow();
  // The page at / is stored before /app.js fails, so an empty disk means that the whole cache was
  // deleted again.
  expect(device.disk.size).toBe(0);
});

test('a page of another release is not kept either', async () => {
  device.server = async asked => release(asked, page('newer', 'b'.repeat(20)));
  device.run();
  await expect(device.send('install')).rejects.toThrow('Missing offline asset: /');
});

test('a full disk fails an installation, and one that fails leaves an earlier one of its release alone', async () => {
  device.run({required});
  await device.send('install');
  device.hasRoom = path => path !== '/app.css';
  await expect(device.send('install')).rejects.toThrow('full');
  expect(device.keeps().sort()).toEqual([...required].sort());
});

test('a file that stops coming half-way fails the installation in the end', async () => {
  vi.useFakeTimers({toFake: ['setTimeout', 'clearTimeout']});
  const stuck = new ReadableStream({start: stream => stream.enqueue(new Uint8Array(9))});
  device.server = async () => new Response(stuck, {headers: {'Content-Type': 'text/html'}});
  device.run();
  // The expectation is attached before the clock moves, so the rejection finds a handler when it
  // comes.
  const failed = expect(device.send('install')).rejects.toThrow('Missing offline asset: /');
  await vi.waitFor(() => expect(device.asked).toHaveLength(1));
  // The 9 bytes arrive at once; the next read never ends and is given up after WAIT, 8000 ms, so
  // twice that is enough.
  await vi.advanceTimersByTimeAsync(16_000);
  await failed;
  vi.useRealTimers();
});

test('a release on trial is asked for once more with the visitor, at its own gate only', async () => {
  for (const gate of ['/_preview/access', 'https://other.test/_preview/access']) {
    device.asked.length = 0;
    device.server = async asked =>
      asked.options.credentials === 'omit' ? redirected(release(asked), gate) : release(asked);
    device.run();
    // The gate on the other origin is not followed up, and its redirected answer makes the
    // installation reject; only the questions asked matter here.
    await device.send('install').catch(() => {});
    expect(device.asked.map(({options}) => options.credentials)).toEqual(
      gate.startsWith('/') ? ['omit', 'same-origin'] : ['omit'],
    );
  }
});

test('newer files push out the oldest that a start can do without, and a single one too many is not kept', async () => {
  const optional = ['1', '2', '3', '4', '5', '6'].map(name => `/${name}.glb`);
  const large = ['/a.bin', '/b.bin'];
  device.server = async asked => release(asked, pathOf(asked).length > 2 ? new Uint8Array(2 * MIB) : page('small'));
  device.run({required: ['/', ...large], optional});
  await device.send('install');
  device.hasRoom = path => path !== '/1.glb'; // a write that fails holds up no other
  await Promise.all(optional.slice(0, 5).map(path => device.request(path)));
  // /a.bin and /b.bin are pinned, so when /5.glb comes, /2.glb is the oldest that may go.
  expect(device.keeps()).toEqual(['/', ...large, '/3.glb', '/4.glb', '/5.glb']);

  await device.request('/3.glb', {cache: 'reload'});
  await device.request('/6.glb');
  // Storing /3.glb again moves it to the end, which leaves /4.glb as the oldest, and /6.glb pushes
  // that one out.
  expect(device.keeps()).toEqual(['/', ...large, '/5.glb', '/3.glb', '/6.glb']);
});

test('what is always kept must fit by itself', async () => {
  const many = Array.from({length: 7}, (_, index) => `/${index}.bin`);
  device.server = async asked => release(asked, pathOf(asked) === '/' ? page('') : new Uint8Array(2 * MIB));
  device.run({required: ['/', ...many]});
  await expect(device.send('install')).rejects.toThrow('PWA shell exceeds cache budget');
});

test('a worker that takes over forgets all other releases of its app, and nothing else', async () => {
  // The first two share the prefix ostrel-passenger-shell- and go, whatever follows it.
  const others = ['ostrel-passenger-shell-v3-0', 'ostrel-passenger-shell-v2-1', 'ostrel-driver-shell-v3-0', 'tiles'];
  for (const name of others) device.disk.set(name, new Map());
  device.run();
  await device.send('install');
  await device.send('activate');
  expect([...device.disk.keys()]).toEqual([
    'ostrel-driver-shell-v3-0',
    'tiles',
    `ostrel-passenger-shell-v3-${VERSION}`,
  ]);
});
