/*
 * Checks parseFrame and the stream decoder against frames built byte by byte. RIDE and REPORT are
 * the valid payloads, withField changes one field of them, and legacy and report wrap the result
 * in the two layouts. The parsing tests read single frames; the decoder tests cut, damage and
 * surround the same frames and check what comes out together with the running counts. A decoder
 * keeps its buffer and statistics between pushes, so the order of the pushes within a test
 * matters.
 */
import {expect, test} from 'vitest';
import {MAX_FRAME_BYTES, parseFrame} from './frame.ts';
import {createStreamDecoder} from './stream-decoder.ts';

const RIDE = 'C,21-12-2026 10:15:00,1,2,12.50,1234,17,0,3.456,2:05,21-12-2026 10:00:00,,10.5,1,3.00,0,0';
const NO_CLOCK = '00-00-2000 00:00:00';

const text = (value: string) => Array.from(value, letter => letter.charCodeAt(0));
/**
 * Four header bytes, 89 of payload, four of checksum and the closing 0x03 make 98 bytes. The
 * checksum isn't verified, so made-up bytes will do.
 */
const legacy = (payload = RIDE, checksum = [0xaa, 0xbb, 0xcc, 0xdd]) =>
  Uint8Array.from([0x01, 0x96, 0x20, 0x96, ...text(payload), ...checksum, 0x03]);

/** The ride with one field changed. */
const withField = (index: number, value: string, payload = RIDE) => payload.split(',').with(index, value).join(',');

const REPORT = `${withField(11, NO_CLOCK)},42`;
/**
 * The second byte is the whole length plus 26. REPORT has 111 characters and the layout adds 17
 * bytes, so the frame has 128 and the byte is 111 + 43 = 154, or 0x9a. The 0x04 then stands at
 * 115, 13 before the end, which is what the decoder compares.
 */
const report = (payload = REPORT, extension = [1, 2, 3, 4, 5, 6]) =>
  Uint8Array.from([
    ...[0x01, payload.length + 43, 0x20, 0x96],
    ...text(payload),
    ...[0x04, ...extension, 0x05],
    ...[0xaa, 0xbb, 0xcc, 0xdd, 0x03],
  ]);

test('a frame of the older layout is read field by field', () => {
  expect(legacy()).toHaveLength(98);
  expect(parseFrame(legacy())).toEqual({
    protocol: 'eliatax-ta100-m3-ble-1.1',
    integrity: 'checksum_unverified',
    appliance_clock: '21-12-2026 10:15:00',
    course_status: 1,
    tariff_number: 2,
    displayed_amount_minor: 1250,
    course_number: 1234,
    appliance_driver_number: 17,
    payment_type: 'cash',
    paid_distance_m: 3456,
    paid_wait_seconds: 125,
    course_started_clock: '21-12-2026 10:00:00',
    course_ended_clock: null,
    driver_distance_m: 10500,
    start_tariff_number: 1,
    start_amount_minor: 300,
    addon_tariff_number: 0,
    addon_amount_minor: 0,
    checksum_hex: 'aabbccdd',
    currency: null,
    clock_timezone: null,
    source: 'bound_browser_ble_notification',
    authoritative: false,
    association: 'unmatched',
  });
});

test('a frame of the newer layout has a voucher and bytes of unknown meaning', () => {
  expect([report().length, report()[1]]).toEqual([128, 0x9a]);
  expect(parseFrame(report())).toMatchObject({
    protocol: 'eliatax-ta100-m3-report-v2-observed',
    last_voucher_number: 42,
    opaque_extension_hex: '010203040506',
    course_ended_clock: null,
  });
  // With status 0 the zero clock is taken as no start; with status 1 the same field is refused
  // below.
  expect(parseFrame(report(withField(2, '0', withField(10, NO_CLOCK, REPORT)))).course_started_clock).toBeNull();
});

test.each([
  ['the end of an ended ride', withField(2, '3', REPORT)],
  ['the start of a running ride', withField(10, NO_CLOCK, REPORT)],
  ['an end at all', withField(11, '', REPORT)],
])('a newer frame without %s is refused', (_, payload) => {
  expect(() => parseFrame(report(payload))).toThrow('Невалиден пакет от TA100.');
});

// Each row holds a field's index, values it takes and values it refuses, mostly on either side of
// a limit. Field 12, for one, is read in thousandths, so 1099511627.775 becomes 2^40 - 1 and one
// thousandth more is too much.
test.each<[number, string[], string[]]>([
  [0, [], ['D', '']],
  [1, ['29-02-2028 00:00:00', '31-12-2199 23:59:59'], ['', NO_CLOCK, '29-02-2027 00:00:00', '31-04-2026 12:00:00']],
  [1, [], ['01-01-1999 00:00:00', '01-01-2200 00:00:00', '01-01-2026 24:00:00', '1-01-2026 10:00:00']],
  [2, ['0', '03'], ['4', '-1', '']],
  [3, ['24'], ['0', '25', '00000000001']],
  [4, ['0', '99999.99', '12.5'], ['12.505', '100000.00', '12.', '.5', '1e3']],
  [5, ['2147483647'], ['2147483648']],
  [7, ['2'], ['3']],
  [8, ['9600000'], ['9600000.001', '1.2345']],
  [9, ['1000000:59', '0:00'], ['2:5', '2:60', '1000001:00', '12345678:00']],
  [12, ['1099511627.775'], ['1099511627.776']],
  [16, ['0.01'], ['\t1', '1\u007f']],
])('field %i takes %j and not %j', (index, right, wrong) => {
  for (const value of right) expect(() => parseFrame(legacy(withField(index, value)))).not.toThrow();
  for (const value of wrong) expect(() => parseFrame(legacy(withField(index, value))), value).toThrow('TA100');
});

test('bytes may come as any view on them, and nothing else will do', () => {
  // The stray nines around the frame show that a view's own offset and length count, not the whole
  // buffer beneath it.
  const padded = Uint8Array.from([9, 9, ...legacy(), 9]);
  const {buffer} = legacy();
  expect(parseFrame(new DataView(padded.buffer, 2, 98))).toEqual(parseFrame(buffer));
  for (const given of ['text', null, [1, 2]]) {
    expect(() => parseFrame(given as unknown as ArrayBuffer)).toThrow('TA100');
    expect(() => createStreamDecoder().push(given as unknown as ArrayBuffer)).toThrow('TA100');
  }
});

const HEADER_BYTES = [0x01, 0x96, 0x20, 0x96];

test('frames come out whole however the notifications cut them', () => {
  // Every 0x03 in this checksum looks like the end of the frame. The decoder must try each of
  // them, have it refused, and go on to the real one.
  const trickyLegacy = legacy(RIDE, [0x03, 0x03, 0x01, 0x03]);
  // The extension holds a header at 117, behind the 0x04 at 115. While the frame is still
  // incomplete, the decoder must wait for the rest and not skip to that header.
  const trickyReport = report(REPORT, [0x03, ...HEADER_BYTES, 0x04]);
  const stream = Uint8Array.from([7, 7, 7, ...trickyLegacy, ...trickyReport, ...legacy()]);
  for (const size of [1, 3, 20, 97, 128, 2048]) {
    const decoder = createStreamDecoder();
    const frames = [];
    for (let at = 0; at < stream.length; at += size) frames.push(...decoder.push(stream.subarray(at, at + size)));
    expect(frames.map(({frame}) => frame)).toEqual([trickyLegacy, trickyReport, legacy()]);
    expect(decoder.stats).toEqual({frames: 3, discarded_bytes: 3, overflows: 0});
  }
});

test('a damaged frame is left behind when the next one begins', () => {
  const decoder = createStreamDecoder();
  const damaged = legacy(withField(3, '99'));
  expect(decoder.push(damaged)).toEqual([]);
  expect(decoder.push(legacy())).toHaveLength(1);
  expect(decoder.push(report().subarray(0, 60))).toEqual([]);
  expect(decoder.push(report())).toHaveLength(1);
  // Neither broken frame is dropped at once, since its end might still come. The header that
  // follows it at 99, and later at 60, makes the decoder discard exactly the bytes before it.
  expect(decoder.stats).toEqual({frames: 2, discarded_bytes: damaged.length + 60, overflows: 0});
});

test('what never ends is dropped, and so is a notification that no meter sends', () => {
  const decoder = createStreamDecoder();
  decoder.push(Uint8Array.from([...HEADER_BYTES, ...Array(MAX_FRAME_BYTES).fill(0x41)]));
  // The buffer holds MAX_FRAME_BYTES + 4 bytes and the last three are kept, as they might begin a
  // header.
  expect(decoder.stats).toMatchObject({overflows: 1, discarded_bytes: MAX_FRAME_BYTES + 1});
  decoder.reset();

  decoder.push(legacy().subarray(0, 50));
  // More than twice MAX_FRAME_BYTES in one push empties the buffer too, so the second half of the
  // frame that follows finds no first half.
  expect(decoder.push(new Uint8Array(2049))).toEqual([]);
  expect(decoder.push(legacy().subarray(50))).toEqual([]);
  expect(decoder.stats.overflows).toBe(2);
  decoder.push(legacy().subarray(0, 50));
  decoder.reset();
  expect(decoder.push(legacy())).toHaveLength(1);
  expect(decoder.stats.overflows).toBe(2);
});

test('no bytes at all can stop the decoder: it finds the next frame after any noise', () => {
  // A fixed seed gives the same noise on every run, so a failure can be repeated. The product
  // stays far below 2^53 and is exact.
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  const likely = [...HEADER_BYTES, 0x03, 0x04, 0x05, 0x2c, 0x43];
  for (let round = 0; round < 300; round++) {
    const decoder = createStreamDecoder();
    let sent = 0;
    for (let count = 0; count < 8; count++) {
      // Two bytes in three come from those that mean something to the decoder, so that false
      // headers and ends turn up far more often than in even noise.
      const noise = Uint8Array.from({length: random(600)}, () =>
        random(3) ? (likely[random(likely.length)] ?? 0) : random(256),
      );
      sent += noise.length;
      for (const {reading} of decoder.push(noise)) expect(reading.integrity).toBe('checksum_unverified');
    }
    expect(decoder.stats.discarded_bytes).toBeLessThanOrEqual(sent);
    // Leftover noise may still look like an unfinished frame and swallow what comes first, so only
    // the last of the three has to come out.
    const found = [report(), legacy(), legacy()].flatMap(frame => decoder.push(frame));
    expect(found.at(-1)?.frame).toEqual(legacy());
  }
});
