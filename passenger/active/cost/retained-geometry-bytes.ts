/*
 * One size for prepared geometry, the same on every device: caches and workers compete for memory by it. It is an
 * estimate on the safe side, not what the engine really spends.
 */

/** `seen` lets several calls count what they share only once. */
export function retainedGeometryBytes(value: unknown, seen = new Set<object>()): number {
  if (value === null || value === undefined) return 8;
  if (typeof value === 'string') return 24 + 2 * value.length;
  if (typeof value !== 'object') return 16;
  if (seen.has(value)) return 0;
  seen.add(value);

  const bytes = (part: unknown) => retainedGeometryBytes(part, seen);
  if (ArrayBuffer.isView(value)) return 64 + bytes(value.buffer);
  if (value instanceof ArrayBuffer || isShared(value)) return 32 + value.byteLength;

  let sum = 64;
  if (Array.isArray(value)) {
    sum = 48 + 8 * value.length;
    value.forEach(part => {
      sum += bytes(part); // an empty slot is skipped
    });
  } else if (value instanceof Map) {
    for (const [key, part] of value) sum += 48 + bytes(key) + bytes(part);
  } else if (value instanceof Set) {
    for (const part of value) sum += 32 + bytes(part);
  } else {
    for (const [name, part] of Object.entries(value)) sum += 32 + 2 * name.length + bytes(part);
  }
  return sum;
}

/** Only pages of their own origin group have shared buffers. */
function isShared(value: object): value is SharedArrayBuffer {
  return typeof SharedArrayBuffer !== 'undefined' && value instanceof SharedArrayBuffer;
}

/** `estimates` belongs to the caller and keeps each record's size, as records never change once they are prepared. */
export function retainedRecordSetBytes(
  records: readonly object[],
  estimates: Map<object, number> | WeakMap<object, number>,
): number {
  return records.reduce(
    (sum, record) => {
      const bytes = estimates.get(record) ?? retainedGeometryBytes(record);
      estimates.set(record, bytes);
      return sum + bytes;
    },
    48 + 8 * records.length,
  );
}
