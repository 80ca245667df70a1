/** A stretch of a mesh. */
export interface VertexRange {
  first: number;
  count: number;
}

/** Vertices of one part of a mesh; the index is the part's place among the keys that the mesh was made from. */
export interface PartRange extends VertexRange {
  keyIndex: number;
}

/** What is left of a mesh without some of its parts, in as few draws as possible. */
export function keptRanges(parts: readonly PartRange[], isKept: (keyIndex: number) => boolean): VertexRange[] {
  const ranges: VertexRange[] = [];
  for (const {keyIndex, first, count} of parts) {
    if (count === 0 || !isKept(keyIndex)) continue;
    const last = ranges.at(-1);
    if (last && last.first + last.count === first) last.count += count;
    else ranges.push({first, count});
  }
  return ranges;
}
