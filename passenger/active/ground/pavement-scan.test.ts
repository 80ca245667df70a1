/*
 * Checks the grain texture that the layers of a context share: its decoded samples, its lifetime
 * over several owners, and the bindings it must leave alone. The context only records, so the
 * tests read which GL calls were made and with what arguments, not pixels.
 */
import {expect, test} from 'vitest';
import {recordingGl} from '../layer/gl.fixture.ts';
import {
  acquirePavementScan,
  pavementSamples,
  pavementScanShader,
  releasePavementScan,
  withPavementScan,
} from './pavement-scan.ts';

/**
 * Every query answers 'before', so a binding that was put back can be told from a new one.
 */
const context = (overrides = {}) => recordingGl({getParameter: () => 'before', ...overrides});

test('the grain is middle grey on the whole, and has no seam', () => {
  const samples = pavementSamples();
  expect(samples).toHaveLength(64 * 64);
  expect(samples.reduce((sum, grey) => sum + grey, 0) / samples.length).toBeCloseTo(127.5, 0);
  // 0xf0 splits into 15 and 0, and 15 * 17 = 255.
  expect([...pavementSamples(btoa('\xf0'))]).toEqual([255, 0]);

  const step = (from: number, to: number) => {
    let sum = 0;
    for (let row = 0; row < 64; row++) sum += Math.abs((samples[row * 64 + from] ?? 0) - (samples[row * 64 + to] ?? 0));
    return sum / 64;
  };
  // The texture repeats, so column 63 lies beside column 0; that step must stay below 1.5 times
  // one in the middle.
  expect(step(63, 0)).toBeLessThan(1.5 * step(30, 31));
});

test('all layers of a context share one texture, which goes with the last', () => {
  const {gl, count} = context();
  const scan = acquirePavementScan(gl);
  expect(acquirePavementScan(gl)).toBe(scan);
  releasePavementScan(gl, scan);
  // Null stands for no owner: the count stays at one and the texture lives.
  releasePavementScan(gl, null);
  expect([count('createTexture'), count('deleteTexture')]).toEqual([1, 0]);
  releasePavementScan(gl, scan);
  expect(count('deleteTexture')).toBe(1);
  expect(acquirePavementScan(gl)).not.toBe(scan);
});

test('what was bound is bound again, also after a failure', () => {
  const {gl, calls, forget} = context();
  const scan = acquirePavementScan(gl);
  const last = (name: string) => calls.findLast(([called]) => called === name)?.at(-1);
  expect(last('bindTexture')).toBe('before');
  forget();
  const draw = () => {
    throw new Error('lost');
  };
  expect(() => withPavementScan(gl, scan, {}, draw)).toThrow('lost');
  expect([last('bindTexture'), last('bindSampler')]).toEqual(['before', 'before']);

  const full = context({
    texImage2D: () => {
      throw new Error('full');
    },
  });
  // The upload throws after the bind: the texture is deleted, then the old binding returns as the
  // last call.
  expect(() => acquirePavementScan(full.gl)).toThrow('full');
  expect([full.count('deleteTexture'), full.calls.at(-1)?.at(-1)]).toEqual([1, 'before']);
});

test('without a texture streets are plain', () => {
  const {gl, calls} = context({createTexture: () => null});
  expect(acquirePavementScan(gl)).toBeNull();
  calls.splice(0);
  expect(withPavementScan(gl, null, null, () => 7)).toBe(7);
  expect(calls).toEqual([]);
  expect(pavementScanShader(null)).not.toContain('roadScan');
});
