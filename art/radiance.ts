/**
 * A picture of light in the Radiance format: each pixel has three bytes and an exponent that they share, and runs of equal
 * bytes are packed. `light` holds three numbers for each pixel.
 */
export function radiancePicture(light: Float32Array, width: number, height: number): Buffer {
  const parts: Uint8Array[] = [Buffer.from(`#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y ${height} +X ${width}\n`)];
  for (let row = 0; row < height; row++) {
    const channels = [0, 1, 2, 3].map(() => new Uint8Array(width));
    for (let column = 0; column < width; column++) {
      const pixel = light.subarray((row * width + column) * 3, (row * width + column) * 3 + 3);
      const brightest = Math.max(...pixel);
      if (brightest < 1e-32) continue;
      const exponent = Math.floor(Math.log2(brightest)) + 1;
      pixel.forEach((value, channel) => {
        const bytes = channels[channel];
        if (bytes) bytes[column] = Math.min(255, Math.floor((value / 2 ** exponent) * 256));
      });
      const [, , , exponents] = channels;
      if (exponents) exponents[column] = exponent + 128;
    }
    parts.push(Buffer.from([2, 2, width >> 8, width & 255]), ...channels.map(packed));
  }
  return Buffer.concat(parts);
}

/** Runs of at least four equal bytes as their length over 128 and the byte, the others as their number and themselves. */
function packed(bytes: Uint8Array): Buffer {
  const out: number[] = [];
  let loose = 0;
  const flush = (end: number) => {
    for (let from = loose; from < end; from += 128) {
      const piece = bytes.subarray(from, Math.min(end, from + 128));
      out.push(piece.length, ...piece);
    }
  };
  for (let start = 0; start < bytes.length; ) {
    let end = start + 1;
    while (end < bytes.length && end - start < 127 && bytes[end] === bytes[start]) end++;
    if (end - start >= 4) {
      flush(start);
      out.push(128 + end - start, bytes[start] ?? 0);
      loose = end;
    }
    start = end;
  }
  flush(bytes.length);
  return Buffer.from(out);
}
