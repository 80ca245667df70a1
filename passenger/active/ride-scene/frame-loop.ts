/** Runs a step on every frame until it answers false; the answer stops it earlier. */
export function frameLoop(step: (now: number) => boolean): () => void {
  let frame = requestAnimationFrame(function run(now) {
    frame = 0;
    if (!step(now) || stopped) return;
    frame = requestAnimationFrame(run);
  });
  let stopped = false;
  return () => {
    stopped = true;
    cancelAnimationFrame(frame);
  };
}
