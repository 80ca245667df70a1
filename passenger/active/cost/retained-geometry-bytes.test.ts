/*
 * Pins the byte estimate to exact sums for each kind of value, then checks that a list of records
 * reuses the sizes its caller keeps.
 */
import {expect, test} from 'vitest';
import {retainedGeometryBytes, retainedRecordSetBytes} from './retained-geometry-bytes.ts';

const buffer = new ArrayBuffer(16);
const circular: Record<string, unknown> = {};
circular['self'] = circular;

// The two views give 64 for the list, 112 for the first with its buffer, and 64 for the second, as
// the buffer counts once.
test.each([
  ['nothing', undefined, 8],
  ['text', 'abc', 30],
  ['a position', [24.75, 42.14], 96],
  ['a sparse list', Array(2), 64],
  ['a record', {a: 1}, 114],
  ['a typed list', new Float32Array(1000), 4096],
  ['two views of one buffer', [new Float32Array(buffer), new DataView(buffer)], 240],
  ['a map', new Map([['k', 1]]), 154],
  ['a set', new Set([1]), 112],
  ['a record that holds itself', circular, 104],
])('%s has its size', (_, value, bytes) => expect(retainedGeometryBytes(value)).toBe(bytes));

test('a list counts what each record holds, and measures it once', () => {
  const record = {ring: [1, 2]};
  const estimates = new WeakMap<object, number>();
  const size = retainedGeometryBytes(record);
  expect(retainedRecordSetBytes([record, record], estimates)).toBe(48 + 16 + 2 * size);
  // The record has grown, yet its remembered size still counts.
  record.ring.push(3);
  expect(retainedRecordSetBytes([record], estimates)).toBe(48 + 8 + size);
});
