/*
 * One size for prepared geometry, the same on every device: caches and workers compete for memory by it. It is an
 * estimate on the safe side, not what the engine really spends.
 */

/** `seen` lets several calls count what they share only once. Whole views go through here, so lists come first. */
export function retainedGeometryBytes(value: unknown, seen = new Set<object>()): number {
  if (value === null || value === undefined) return 8;
  if (typeof value === 'string') return 24 + 2 * value.length;
  if (typeof value !== 'object') return 16;
  if (seen.has(value)) return 0;
  seen.add(value);
  if (Array.isArray(value)) return listBytes(value, seen);
  if (ArrayBuffer.isView(value)) return 64 + retainedGeometryBytes(value.buffer, seen);
  if (value instanceof ArrayBuffer || isShared(value)) return 32 + value.byteLength;

  let sum = 64;
  if (value instanceof Map) {
    for (const [key, part] of value) sum += 48 + retainedGeometryBytes(key, seen) + retainedGeometryBytes(part, seen);
  } else if (value instanceof Set) {
    for (const part of value) sum += 32 + retainedGeometryBytes(part, seen);
  } else {
    for (const [name, part] of Object.entries(value)) {
      sum += 32 + 2 * name.length + retainedGeometryBytes(part, seen);
    }
  }
  return sum;
}

function listBytes(list: readonly unknown[], seen: Set<object>): number {
  let sum = 48 + 8 * list.length;
  for (let i = 0; i < list.length; i++) {
    const part = list[i];
    if (typeof part === 'number') sum += 16;
    else if (part !== undefined || i in list) sum += retainedGeometryBytes(part, seen); // an empty slot holds nothing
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
