/*
 * Checks the list of parts that the page holds for each module, and the rewriting of dynamic
 * imports in built code.
 */
import {expect, test, vi} from 'vitest';
import {importingWhole, moduleParts} from './module-parts.ts';

test('the page lists the chunks of every module that is fetched on demand, also those at second hand', () => {
  const [engine, close, shared, plain] = ['mobility-renderer', 'chunks/close', 'chunks/shared', 'chunks/plain'].map(
    name => `/shared/maps/${name}.js`,
  ) as [string, string, string, string];
  const imports = new Map([
    [engine, {now: [shared], later: [close]}],
    [close, {now: [shared], later: []}],
    [shared, {now: [plain], later: []}],
  ]);
  // `plain` is reached only through `shared`. `shared` heads no entry of its own, as nothing
  // imports it on demand.
  expect(moduleParts(imports)).toBe('mobility-renderer shared plain, close shared plain');
});

test('what a module imports later comes whole wherever the page can see to it', () => {
  const code = 'import{a}from"./chunks/shared-1.js";const load=()=>import("./chunks/close-2.js").finally(b)';
  const calls = vi.fn(() => ({finally: () => 'whole'}));
  const [, load = ''] = importingWhole(code).split('const load=()=>');
  const run = new Function('globalThis', 'b', `return ${load}`);
  expect(run({importWhole: calls}, null)).toBe('whole');
  expect(calls).toHaveBeenCalledExactlyOnceWith('/shared/maps/chunks/close-2.js');
});
