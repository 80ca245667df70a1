const loads = new WeakMap<object, Promise<unknown>>();

/** One load of a module serves every map of the page; a failed one is forgotten, so the next wish tries again. */
export function loadOnce<Module>(load: () => Promise<Module>): Promise<Module> {
  const known = loads.get(load) as Promise<Module> | undefined;
  if (known) return known;
  const work = load();
  loads.set(load, work);
  work.catch(() => loads.delete(load));
  return work;
}
