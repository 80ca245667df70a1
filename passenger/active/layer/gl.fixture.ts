/** A context without a GPU: every call succeeds and is counted; objects carry the name of what made them. */
export function recordingGl(overrides: Record<string, unknown> = {}) {
  const calls: [name: string, ...values: unknown[]][] = [];
  const members = new Map<string, unknown>(Object.entries(overrides));
  const gl = new Proxy(
    {},
    {
      get(_, name) {
        const key = String(name);
        if (/^[A-Z]/.test(key)) return members.get(key) ?? key;
        if (!members.has(key)) members.set(key, answer(key));
        const member = members.get(key) as (...values: unknown[]) => unknown;
        return (...values: unknown[]) => {
          calls.push([key, ...values]);
          return member(...values);
        };
      },
    },
  ) as WebGL2RenderingContext;
  return {
    gl,
    calls,
    count: (name: string) => calls.filter(([called]) => called === name).length,
    /** What the shader was last told. */
    uniform: (name: string) => calls.findLast(([called, at]) => called.startsWith('uniform') && at === name)?.at(-1),
    forget: () => calls.splice(0),
  };
}

function answer(name: string): (...values: unknown[]) => unknown {
  if (name === 'getUniformLocation') return (_program, uniform) => uniform;
  if (name.startsWith('create')) return () => ({made: name});
  if (name.endsWith('Parameter')) return () => true;
  return () => undefined;
}
