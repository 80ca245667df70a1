import {
  announcedLength,
  type Bytes,
  bytesOf,
  EOT,
  ETX,
  isLegacyAt,
  MAX_FRAME_BYTES,
  parseFrame,
  startsAt,
  type TaximeterReport,
} from './frame.ts';

interface DecodedFrame {
  frame: Uint8Array;
  reading: TaximeterReport;
}

const HEADER = 4; // bytes

/** Cuts the meter's notifications, which begin and end anywhere, into whole frames, past whatever is damaged. */
export function createStreamDecoder() {
  const stats = {frames: 0, discarded_bytes: 0, overflows: 0};
  let buffer = new Uint8Array();

  function push(given: Bytes): DecodedFrame[] {
    const bytes = bytesOf(given);
    if (bytes.length > 2 * MAX_FRAME_BYTES) {
      stats.overflows++;
      buffer = new Uint8Array();
      return [];
    }
    const joined = new Uint8Array(buffer.length + bytes.length);
    joined.set(buffer);
    joined.set(bytes, buffer.length);
    buffer = joined;

    const decoded: DecodedFrame[] = [];
    while (buffer.length > 0) {
      const start = nextHeader(0);
      if (start < 0) {
        discard(buffer.length - (HEADER - 1)); // the rest may be the beginning of a header
        break;
      }
      discard(start);
      const found = report() ?? legacyFrame();
      if (found) {
        stats.frames++;
        decoded.push(found);
        buffer = buffer.slice(found.frame.length);
        continue;
      }
      const next = nextHeader(HEADER);
      const end = announcedEnd();
      const isComing = end > 0 && announcedLength(buffer) > buffer.length;
      if (isComing && !(next >= 0 && next <= end)) break; // what looks like a header there is part of the frame
      if (next >= 0) {
        discard(next);
      } else if (buffer.length >= MAX_FRAME_BYTES) {
        stats.overflows++;
        discard(buffer.length - (HEADER - 1));
      } else {
        break;
      }
    }
    return decoded;
  }

  function nextHeader(from: number): number {
    for (let at = from; at + HEADER <= buffer.length; at++) if (startsAt(buffer, at)) return at;
    return -1;
  }

  function discard(count: number) {
    if (count <= 0) return;
    stats.discarded_bytes += count;
    buffer = buffer.slice(count);
  }

  /** Where the text of a frame in the newer layout ends, once that is here and agrees with its length; else 0. */
  function announcedEnd(): number {
    const end = buffer.indexOf(EOT, HEADER);
    return end >= 0 && end + 13 === announcedLength(buffer) ? end : 0;
  }

  function report(): DecodedFrame | null {
    const length = announcedLength(buffer);
    return announcedEnd() > 0 && length <= buffer.length ? parsed(length) : null;
  }

  /** The older layout doesn't tell its length, and its checksum may hold the byte that ends it. */
  function legacyFrame(): DecodedFrame | null {
    if (!isLegacyAt(buffer, 0)) return null;
    for (let end = buffer.indexOf(ETX, 14); end >= 0 && end < MAX_FRAME_BYTES; end = buffer.indexOf(ETX, end + 1)) {
      const found = parsed(end + 1);
      if (found) return found;
    }
    return null;
  }

  function parsed(length: number): DecodedFrame | null {
    const frame = buffer.slice(0, length);
    try {
      return {frame, reading: parseFrame(frame)};
    } catch {
      return null;
    }
  }

  return {
    stats,
    push,
    /** The statistics go on. */
    reset() {
      buffer = new Uint8Array();
    },
  };
}
