import fastifyStatic from '@fastify/static';
import Fastify from 'fastify';

export interface ServiceOptions {
  /** Folder of the built client. */
  client: string;
  /** 0 takes any free port. */
  port: number;
}

export interface RunningService {
  address: string;
  /** What a newcomer needs to know to sign in. */
  welcome: string;
  close(): Promise<void>;
}

/** The stand-in for the taxi service's server: for development and tests only, never deployed. */
export async function startService({client, port}: ServiceOptions): Promise<RunningService> {
  const server = Fastify({forceCloseConnections: true});
  server.get('/api/health', () => ({ok: true}));
  await server.register(fastifyStatic, {root: client});
  server.setNotFoundHandler((_request, reply) => reply.code(404).send({error: 'Няма такъв адрес.'}));
  await server.listen({port, host: process.env['HOST'] ?? 'localhost'});
  const bound = server.server.address();
  const boundPort = typeof bound === 'object' && bound ? bound.port : port;
  return {address: `http://localhost:${boundPort}`, welcome: '', close: () => server.close()};
}
