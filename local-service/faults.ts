import type {FastifyInstance} from 'fastify';

export interface Fault {
  /** Path without query; `*` stands for any text. */
  path: string;
  method?: string;
  /**
   * `hold` keeps the request waiting until the faults are cleared, `delay` for `ms`; both then let it through.
   * `refuse` answers with `status`, `error` and `code`. `cut` breaks off within the answer, `garble` answers
   * with broken JSON. `lose` does the work and loses the answer.
   */
  kind: 'hold' | 'delay' | 'refuse' | 'cut' | 'garble' | 'lose';
  ms?: number;
  status?: number;
  error?: string;
  code?: string;
  /** Requests that it strikes; all when left out. */
  times?: number;
}

/** Troubles of the network and of the server, made on request. */
export class Faults {
  #faults: Fault[] = [];
  #waiting: (() => void)[] = [];

  add(fault: Fault): void {
    this.#faults.push({...fault});
  }

  clear(): void {
    this.#faults = [];
    for (const go of this.#waiting.splice(0)) go();
  }

  register(server: FastifyInstance): void {
    const lost = new WeakSet<object>();

    server.addHook('onRequest', async (request, reply) => {
      const fault = this.#strike(request.method, request.url.split('?')[0] ?? '');
      if (fault?.kind === 'hold') return new Promise<void>(resolve => this.#waiting.push(resolve));
      if (fault?.kind === 'delay') return this.#pause(fault.ms ?? 0);
      if (fault?.kind === 'lose') lost.add(request.raw);
      if (fault?.kind === 'refuse') {
        const {status = 500, error = 'Услугата временно не е достъпна.', code} = fault;
        return reply.code(status).send({error, ...(code && {code})});
      }
      if (fault?.kind === 'garble') return reply.type('application/json').serializer(String).send('{"broken":');
      if (fault?.kind === 'cut') {
        reply.hijack();
        reply.raw.writeHead(200, {'Content-Type': 'application/json', 'Content-Length': 1000});
        reply.raw.write('{"cut":', () => reply.raw.destroy());
      }
    });

    server.addHook('onSend', async (request, reply) => {
      if (!lost.has(request.raw)) return;
      reply.hijack();
      reply.raw.destroy();
    });
  }

  #strike(method: string, path: string): Fault | undefined {
    const fault = this.#faults.find(one => (one.method ?? method) === method && matches(one.path, path));
    if (fault?.times !== undefined && --fault.times <= 0) this.#faults = this.#faults.filter(one => one !== fault);
    return fault;
  }

  #pause(ms: number): Promise<void> {
    return new Promise(resolve => {
      const timer = setTimeout(resolve, ms);
      this.#waiting.push(() => {
        clearTimeout(timer);
        resolve();
      });
    });
  }
}

function matches(pattern: string, path: string): boolean {
  const parts = pattern.split('*').map(part => part.replace(/[.+?^${}()|[\]\\]/g, '\\$&'));
  return new RegExp(`^${parts.join('.*')}$`).test(path);
}
