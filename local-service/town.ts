/*
 * Answers requests for map settings, fares, map files and places, mostly by handing them to the
 * given city. Settings, fares, areas and map files need no session, while the geo routes require
 * one before they read any input. Map files come from the function passed in, not from the city's
 * own method.
 */
import type {FastifyInstance} from 'fastify';
import type {BookingPoint, DestinationDistancesAnswer, PublicConfig, ReverseAnswer} from '../shared/records.ts';
import type {City} from './city/city.ts';
import {Fields, pointFrom} from './fields.ts';
import type {Sessions} from './identity/sessions.ts';
import {Refusal} from './refusal.ts';
import {FARES} from './rides/fares.ts';

/** In the address of map data that changes only together with that address. */
const DIGEST = /^\/map-tiles\/\w+\/[0-9a-f]{16}\//;

/** Places, roads and map data of the city. */
export function registerTown(server: FastifyInstance, sessions: Sessions, city: City, mapFile: City['mapFile']): void {
  server.get(
    '/api/public/config',
    async (): Promise<PublicConfig> => ({
      map: {
        attribution: city.mapRecord.attribution,
        attribution_url: '/shared/maps/credits.html',
      },
      active_ride_map: city.mapRecord,
    }),
  );

  server.get('/api/public/tariffs', async () => FARES);
  server.get('/api/public/map/building-overrides', async () => city.buildingOverrides());
  server.get('/api/service-areas', async () => city.serviceAreas());

  server.get('/map-tiles/*', async (request, reply) => {
    // The query is cut off before decoding, so an encoded question mark stays part of the file's
    // name.
    const file = await mapFile(decodeURIComponent(request.url.split('?')[0] ?? ''));
    if (!file) throw new Refusal(404, 'Няма такъв файл.');
    // Under such an address the file may be kept for a year without asking again, so its content
    // must not change in place. Other files are kept for 300 s.
    const lasting = DIGEST.test(request.url);
    reply.header('Cache-Control', lasting ? 'public, max-age=31536000, immutable' : 'public, max-age=300');
    return reply.type(file.type).send(Buffer.from(file.body));
  });

  server.get('/api/geo/search', async (request): Promise<BookingPoint[]> => {
    sessions.require(request);
    const query = new Fields(request.query);
    // Anything but pickup, even a missing purpose, counts as destination.
    const purpose = query.text('purpose') === 'pickup' ? 'pickup' : 'destination';
    return city.search(query.text('q', 200), purpose, query.text('explicit') === '1');
  });

  server.get('/api/geo/reverse', async (request): Promise<ReverseAnswer> => {
    sessions.require(request);
    const query = new Fields(request.query);
    const point = {lat: query.number('lat'), lng: query.number('lng')};
    return city.reverse(point, query.text('label') === 'street' ? 'street' : undefined);
  });

  server.post('/api/geo/destination-distances', async (request): Promise<DestinationDistancesAnswer> => {
    sessions.require(request);
    const body = new Fields(request.body);
    // Cut before parsing: of 60 destinations the last ten are neither read nor answered, and no
    // error says so.
    return {distances_m: city.distances(body.point('pickup'), body.list('destinations').slice(0, 50).map(pointFrom))};
  });
}
