/** Runs a step on every frame until it answers false; the answer stops it earlier. */
export function frameLoop(step: () => boolean): () => void {
  let frame = 0;
  let stopped = false;
  const next = () => {
    frame = requestAnimationFrame(() => {
      if (step() && !stopped) next();
    });
  };
  next();
  return () => {
    stopped = true;
    cancelAnimationFrame(frame);
  };
}
