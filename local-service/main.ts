import {readFileSync} from 'node:fs';
import {join} from 'node:path';
import {Readable} from 'node:stream';
import {createGzip} from 'node:zlib';
import fastifyStatic from '@fastify/static';
import fastifyWebsocket from '@fastify/websocket';
import Fastify, {type FastifyError, type FastifyInstance} from 'fastify';
import type {ClientVersion, ErrorAnswer, HealthAnswer} from '../shared/records.ts';
import {registerAccount} from './account.ts';
import type {City} from './city/city.ts';
import {createCity} from './city/living-city.ts';
import {MapDesk} from './city/map-desk.ts';
import {RideClock} from './clock.ts';
import {type Control, createControl, registerControl} from './control.ts';
import {seedDemonstration, welcome} from './demonstration.ts';
import {registerEmployer} from './employer.ts';
import {Faults} from './faults.ts';
import {Accounts} from './identity/accounts.ts';
import {registerBrowserConsent} from './identity/browser-consent.ts';
import {Codes} from './identity/codes.ts';
import {registerLegal} from './identity/legal.ts';
import {Sessions} from './identity/sessions.ts';
import {registerSignIn, SignInFlows} from './identity/sign-in.ts';
import {LiveEvents} from './live-events.ts';
import {type PushDevices, registerNotifications} from './notifications.ts';
import {Refusal} from './refusal.ts';
import {RideDesk} from './rides/desk.ts';
import {Fleet} from './rides/fleet.ts';
import {registerRides} from './rides/routes.ts';
import {registerStaff} from './staff.ts';
import {Support} from './support.ts';
import {registerTown} from './town.ts';

const TICK = 100; // ms

interface ServiceOptions {
  /** Folder of the built client. */
  client: string;
  /** 0 takes any free port. */
  port: number;
  /** How much faster than in life rides pass. */
  speed?: number;
  /** Offers the operations for tests, to this machine only. */
  control?: boolean;
  /** Puts sign-in codes into the answers, so that the page shows them. */
  showCodes?: boolean;
  /** Lets the accounts that are marked for it in with their number alone. */
  directSignIn?: boolean;
  /** Made anew when left out, which takes longer than everything else. One that is given draws its own map. */
  city?: City;
  /** Gets the lines that a newcomer reads, such as sign-in codes. */
  print?: (line: string) => void;
}

export interface RunningService {
  address: string;
  /** What a newcomer needs to know to sign in. */
  welcome: string;
  control: Control;
  close(): Promise<void>;
}

/** The stand-in for the taxi service's server: for development and tests only, never deployed. */
export async function startService({
  client,
  port,
  speed = Number(process.env['SPEED'] ?? 1),
  control: controlled = process.env['CONTROL'] === '1',
  showCodes = process.env['SHOW_CODES'] === '1',
  directSignIn = process.env['DIRECT_SIGN_IN'] === '1',
  city: given,
  print = console.log,
}: ServiceOptions): Promise<RunningService> {
  if (!(speed >= 0)) throw new Error('SPEED must be a number such as 10.');
  const maps = given ? null : new MapDesk();
  const city = given ?? createCity();
  const server = Fastify({forceCloseConnections: true, bodyLimit: 256 * 1024});
  const clock = new RideClock(speed);
  const live = new LiveEvents();
  const accounts = new Accounts();
  const sessions = new Sessions(accounts, session => live.endSession(session));
  const codes = new Codes({shown: showCodes, deliver: (to, digits) => print(`code ${to} ${digits}`)});
  const fleet = new Fleet(city, clock);
  const desk = new RideDesk({accounts, city, clock, fleet, live});
  const support = new Support(live, clock);
  const faults = new Faults();
  const devices: PushDevices = new Map();
  const release: {version: string | null} = {version: null};
  const handshakes = {hang: false};
  const control = createControl({
    accounts,
    city,
    clock,
    codes,
    desk,
    faults,
    live,
    sessions,
    support,
    release,
    handshakes,
  });
  seedDemonstration({accounts, city, desk, fleet, support});

  answerInTheAgreedForm(server);
  compressAnswers(server);
  if (controlled) faults.register(server);
  server.addHook('onRequest', async request => {
    if (!handshakes.hang || !request.url.startsWith('/ws')) return;
    const {socket} = request.raw;
    socket.resume().once('end', () => socket.destroy()); // without an answer nobody else takes it down
    await new Promise(() => {});
  });
  await server.register(fastifyWebsocket);

  server.get(
    '/api/health',
    async (): Promise<HealthAnswer> => ({
      ok: true,
      card_payments_available: true,
      payment_demo: true,
    }),
  );
  server.get('/api/public/client-version', async (_request, reply): Promise<ClientVersion> => {
    reply.header('Cache-Control', 'no-store');
    return {version: release.version ?? builtVersion(client)};
  });

  const signIn = {accounts, sessions, codes, directSignIn, flows: new SignInFlows()};
  registerSignIn(server, signIn);
  registerBrowserConsent(server, signIn);
  registerLegal(server);
  registerAccount(server, accounts, sessions, devices);
  registerEmployer(server, sessions);
  registerStaff(server, accounts, sessions);
  registerTown(server, sessions, city, maps ? address => maps.file(address) : city.mapFile);
  registerRides(server, sessions, desk, fleet);
  support.register(server, sessions, desk);
  registerNotifications(server, sessions, desk, devices);
  live.register(server, sessions, (accountId, rideId) => desk.byId(rideId)?.owner.id === accountId);
  if (controlled) {
    registerControl(server, control);
    const root = join(import.meta.dirname, 'tools');
    await server.register(fastifyStatic, {root, prefix: '/tools/', decorateReply: false});
  }
  await serveClient(server, client);

  await server.listen({port, host: process.env['HOST'] ?? 'localhost'});
  maps?.open();
  const ticking = setInterval(() => desk.advance(), TICK);
  const bound = server.server.address();
  const boundPort = typeof bound === 'object' && bound ? bound.port : port;
  return {
    address: `http://localhost:${boundPort}`,
    welcome,
    control,
    async close() {
      clearInterval(ticking);
      desk.close();
      support.close();
      faults.clear();
      await server.close();
      await maps?.close();
    },
  };
}

function answerInTheAgreedForm(server: FastifyInstance): void {
  // The client names a JSON body even where it sends none.
  const parse = server.getDefaultJsonParser('error', 'error');
  server.removeContentTypeParser('application/json');
  server.addContentTypeParser('application/json', {parseAs: 'string'}, (request, body, done) =>
    body === '' ? done(null, {}) : parse(request, String(body), done),
  );

  server.setErrorHandler((failure: FastifyError | Refusal, request, reply) => {
    if (failure instanceof Refusal) {
      const {message, code, status} = failure;
      return reply.code(status).send({error: message, ...(code && {code})} satisfies ErrorAnswer);
    }
    if (failure.statusCode && failure.statusCode < 500) {
      return reply.code(failure.statusCode).send({error: 'Заявката не е валидна.'});
    }
    // Neither query nor body: they can hold tokens and codes.
    console.error(`${request.method} ${request.routeOptions.url ?? ''}`, failure);
    return reply.code(500).send({error: 'Възникна грешка. Опитай отново.'});
  });
  server.setNotFoundHandler((_request, reply) => reply.code(404).send({error: 'Няма такъв адрес.'}));
}

/** Answers as small as a real server's, or a slow network would look slower here than it is. */
function compressAnswers(server: FastifyInstance): void {
  const worthwhile = /^(text\/|image\/svg|application\/(javascript|json|geo\+json|manifest\+json|vnd\.mapbox))/;
  server.addHook('onSend', async (request, reply, payload) => {
    const type = String(reply.getHeader('content-type') ?? '');
    if (reply.hasHeader('content-encoding')) return payload;
    const accepted = /\bgzip\b/.test(String(request.headers['accept-encoding']));
    if (!accepted || request.method === 'HEAD' || reply.statusCode !== 200 || !worthwhile.test(type)) return payload;
    if (!(payload instanceof Readable || (Buffer.isBuffer(payload) && payload.length > 1000))) return payload;
    reply.removeHeader('Content-Length');
    reply.header('Content-Encoding', 'gzip').header('Vary', 'Accept-Encoding');
    const body = payload instanceof Readable ? payload : Readable.from([payload]);
    return body.on('error', failure => reply.raw.destroy(failure)).pipe(createGzip());
  });
}

/** Read anew each time, since the client can be built again while the service runs. */
function builtVersion(client: string): string {
  return JSON.parse(readFileSync(join(client, 'version.json'), 'utf8')).version;
}

/** Static files as a service worker accepts them: cacheable, without cookies, whatever their query says. */
async function serveClient(server: FastifyInstance, client: string): Promise<void> {
  await server.register(fastifyStatic, {
    root: client,
    cacheControl: false,
    preCompressed: true,
    setHeaders(reply, path) {
      const page = /\.html(\.br)?$/.test(path);
      // Under another release's address the answer is not what that release had, so nobody may keep it there.
      const {url} = reply.request;
      const lasting = !page && (url.endsWith(`?v=${builtVersion(client)}`) || url.startsWith('/shared/maps/chunks/'));
      reply.header('Cache-Control', lasting ? 'public, max-age=31536000, immutable' : 'public, no-cache');
      reply.header('X-Content-Type-Options', 'nosniff');
      if (page) reply.header('Content-Security-Policy', "frame-ancestors 'none'");
    },
  });
  server.get('/app/', (_request, reply) => reply.sendFile('index.html'));
  server.get('/install/', (_request, reply) => reply.redirect('/'));
}
