/**
 * Grinds the small tile of asphalt that close streets can be grained with, and writes it into the sources. The tile
 * repeats without a seam, and its mean is middle grey, so that it fades to nothing from afar.
 */
import {writeFileSync} from 'node:fs';
import {join} from 'node:path';
import {ROOT} from '../build/page-scripts.ts';
import {chanceFrom} from '../local-service/city/chance.ts';

const SIZE = 64;
const LEVELS = 16;
const chance = chanceFrom('asphalt');
const wrapped = (x: number, y: number) => ((y + SIZE) % SIZE) * SIZE + ((x + SIZE) % SIZE);

function blurred(image: Float64Array, reach: number): Float64Array {
  return image.map((_, i) => {
    let sum = 0;
    for (let dy = -reach; dy <= reach; dy++) {
      for (let dx = -reach; dx <= reach; dx++) {
        sum += image[wrapped((i % SIZE) + dx, Math.floor(i / SIZE) + dy)] ?? 0;
      }
    }
    return sum / (2 * reach + 1) ** 2;
  });
}

// Chippings of about a sample each, with brighter stones among them; whatever is broader than a hand is taken out.
const chippings = Float64Array.from({length: SIZE * SIZE}, () => chance.next() + (chance.likely(0.05) ? 0.7 : 0));
const soft = blurred(chippings, 1);
const broad = blurred(chippings, 4);
const grain = chippings.map((value, i) => 0.45 * value + 0.55 * (soft[i] ?? 0) - (broad[i] ?? 0));

// By rank: every grey is there equally often, which puts the mean in the middle exactly.
const order = [...grain.keys()].sort((a, b) => (grain[a] ?? 0) - (grain[b] ?? 0));
const samples = new Uint8Array(SIZE * SIZE);
for (const [rank, i] of order.entries()) samples[i] = Math.floor((rank / order.length) * LEVELS);
const packed = Uint8Array.from({length: samples.length / 2}, (_, i) => {
  const [first = 0, second = 0] = samples.subarray(2 * i, 2 * i + 2);
  return first * LEVELS + second;
});

writeFileSync(
  join(ROOT, 'passenger/active/ground/asphalt-scan.ts'),
  `// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
/** Made by \`art/asphalt.ts\`: 64 × 64 greys of four bits, two in each byte, row after row. */
export const asphaltScan =
  '${Buffer.from(packed).toString('base64')}';
`,
);
