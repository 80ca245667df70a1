/*
 * Follows meshes, given as plain strings, through accepting, drawing and sending, and checks which
 * one is drawn at each stage and which byte counts are reported.
 */
import {expect, test, vi} from 'vitest';
import {MeshHandover} from './mesh-handover.ts';

test('the mesh on the GPU stays in sight until the newest one has been sent, once', () => {
  const memory = {set: vi.fn(), clear: vi.fn(), destroy: vi.fn()};
  const meshes = new MeshHandover<string, string>(memory);
  const sent = vi.fn();
  meshes.accept('first', 'first vertices', 8);
  // While sending is held back only the mesh on the GPU can be drawn, and before the first
  // delivery there is none.
  expect([meshes.drawn(true), meshes.drawn(false)]).toEqual([null, 'first']);
  meshes.deliver(sent);
  meshes.deliver(sent);
  expect(sent).toHaveBeenCalledOnce();

  meshes.accept('skipped', 'skipped vertices', 12);
  // Accepting replaces the waiting upload, so 'skipped' is not sent at all.
  meshes.accept('second', 'second vertices', 16);
  expect([meshes.drawn(true), meshes.drawn(false)]).toEqual(['first', 'second']);
  expect(memory.set.mock.calls.at(-1)).toEqual(['pending-upload', 16]);
  meshes.deliver(sent);
  expect(sent.mock.lastCall).toEqual(['second vertices', 'second']);
  expect(meshes.drawn(true)).toBe('second');
  expect(memory.set.mock.calls.slice(-2)).toEqual([
    ['gpu-buffer', 16],
    ['pending-upload', 0],
  ]);
});

test('a mesh that could not be sent is sent on the next frame', () => {
  const meshes = new MeshHandover<string, string>();
  meshes.accept('mesh', 'mesh vertices', 8);
  const refuse = () => {
    throw new Error('no memory');
  };
  expect(() => meshes.deliver(refuse)).toThrow('no memory');
  // The error leaves deliver before it clears the upload or changes the resident mesh, so a later
  // call can try again.
  expect([meshes.isWaiting, meshes.resident]).toEqual([true, null]);
});
