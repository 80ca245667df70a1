/*
 * Connects the HTTP addresses for rides to the ride desk and the fleet. A handler first finds the
 * passenger's session, and for one ride `rideOf` also finds the ride; it then reads the input
 * through `Fields`, checks what the ride's state allows and passes the work on or changes the ride
 * directly. Whatever does not fit is thrown as a `Refusal` with a status and a text for the
 * passenger. The page behind a shared link is the exception: it asks for no session, only for the
 * key in its address.
 */
import type {FastifyInstance, FastifyRequest} from 'fastify';
import type {
  AddressChangeAnswer,
  ChatMessage,
  DriverPortrait,
  Estimate,
  NavigationSnapshot,
  Receipt,
  RideRecord,
  RideShare,
} from '../../shared/records.ts';
import {Fields, pointFrom} from '../fields.ts';
import type {Sessions} from '../identity/sessions.ts';
import {token} from '../identity/sessions.ts';
import {Refusal} from '../refusal.ts';
import type {Quote, Ride, RideDesk} from './desk.ts';
import type {Fleet} from './fleet.ts';
import {drawPortrait} from './portrait.ts';
import {sharedRidePage} from './shared-ride.ts';

const SHARE_LIFE = 4 * 3_600_000; // ms

export function registerRides(server: FastifyInstance, sessions: Sessions, desk: RideDesk, fleet: Fleet): void {
  // The session is required before the desk is asked, and the desk gets the passenger along with
  // the id. Handlers for a single ride should go through here, so that a ride is not looked up by
  // its id alone.
  const rideOf = (request: FastifyRequest): Ride =>
    desk.find(sessions.require(request), new Fields(request.params).text('id'));

  /** Sharing the place where the passenger waits, and the portrait, belong to one assignment. */
  function checkAssignment({record}: Ride, fields: Fields): void {
    // Both values have to match. A request made for an earlier assignment is refused even if it
    // names the same driver, because the time of assignment differs.
    const same =
      fields.text('driver_id') === record.driver?.id && fields.text('assigned_at') === record.times.assigned_at;
    if (!same) throw new Refusal(409, 'Шофьорът е сменен.');
  }

  server.get('/api/nearby', async request => {
    sessions.require(request);
    const query = new Fields(request.query);
    const cars = fleet.nearby({lat: query.number('lat'), lng: query.number('lng')});
    // This view tells only how many taxis are near and gives away no ids or places.
    if (query.text('view') === 'availability') return {count: cars.length};
    return cars.map(({taxi, lat, lng, heading}) => ({id: taxi.driver.id, lat, lng, heading: Math.round(heading)}));
  });

  server.post('/api/rides/pickup-access/preview', async request => {
    sessions.require(request);
    const body = new Fields(request.body);
    return desk.pickupAccess(body.point('pickup'), body.point('dropoff'));
  });

  server.post('/api/rides/estimate', async (request): Promise<Estimate> => {
    sessions.require(request);
    return desk.estimate(quoteFrom(new Fields(request.body)));
  });

  server.post('/api/rides', async (request): Promise<RideRecord> => {
    const body = new Fields(request.body);
    const center = new Fields(body.raw('corporate_cost_center'));
    // Any payment method other than `corporate` counts as cash. A cost centre is passed on with
    // the version that the client saw, so that the desk can refuse an outdated one. The request id
    // lets an order that is sent twice lead to the same ride.
    const ride = desk.order(sessions.require(request), {
      ...quoteFrom(body),
      note: body.text('note', 200),
      paymentMethod: body.text('payment_method') === 'corporate' ? 'corporate' : 'cash',
      voucher: body.text('corporate_voucher_code'),
      center: center.has('id') ? {id: center.text('id'), version: center.number('version')} : null,
      requestId: body.text('client_request_id'),
    });
    return ride.record;
  });

  server.get(
    '/api/rides',
    async (request): Promise<RideRecord[]> => desk.of(sessions.require(request)).map(({record}) => record),
  );

  server.get('/api/rides/active', async (request, reply) => {
    const ride = desk.active(sessions.require(request));
    // Fastify sends a bare null as an empty body. Writing the JSON here makes the answer the text
    // `null` when there is no active ride, which a client can parse.
    return reply.type('application/json; charset=utf-8').send(JSON.stringify(ride?.record ?? null));
  });

  server.get('/api/rides/:id', async (request): Promise<RideRecord> => rideOf(request).record);

  server.post('/api/rides/:id/cancel', async (request): Promise<RideRecord> => {
    const ride = rideOf(request);
    // Whoever heard no answer to the first request asks again.
    if (ride.record.status !== 'cancelled') desk.cancel(ride);
    return ride.record;
  });

  server.post('/api/rides/:id/address', async (request): Promise<AddressChangeAnswer> => {
    const body = new Fields(request.body);
    return desk.changeDestination(rideOf(request), body.point('dropoff'), body.number('expected_version'));
  });

  server.get(
    '/api/rides/:id/navigation',
    async (request): Promise<NavigationSnapshot> => desk.navigation(rideOf(request)),
  );

  server.get('/api/rides/:id/messages', async (request): Promise<ChatMessage[]> => rideOf(request).messages);

  server.post('/api/rides/:id/messages', async (request): Promise<ChatMessage> => {
    const ride = rideOf(request);
    const body = new Fields(request.body).text('body');
    if (!body) throw new Refusal(422, 'Напиши съобщение.');
    if (!ride.taxi) throw new Refusal(409, 'Чатът е достъпен, докато курсът трае.');
    return desk.say(ride, 'passenger', body);
  });

  server.post('/api/rides/:id/share', async (request): Promise<RideShare> => {
    const ride = rideOf(request);
    if (!ride.taxi) throw new Refusal(409, 'Курсът вече не може да се споделя.');
    // Sharing again keeps the key and only moves the end: a link made at 10:00 and shared again at
    // 13:00 stays the same and lasts until 17:00. After a DELETE there is no key to keep, so the
    // next sharing makes a new link.
    ride.share = {key: ride.share?.key ?? token(), expiresAt: Date.now() + SHARE_LIFE};
    return {url: `/share/${ride.share.key}`, expires_at: new Date(ride.share.expiresAt).toISOString()};
  });

  server.delete('/api/rides/:id/share', async request => {
    rideOf(request).share = null;
    return {ok: true};
  });

  server.get('/share/:share', async (request, reply) => {
    // An unknown key still gets a readable page, with status 404 and no ride on it. The page
    // reloads itself, so `no-store` is needed to show the present state each time.
    const ride = desk.byShare(new Fields(request.params).text('share'));
    reply.type('text/html; charset=utf-8').header('Cache-Control', 'no-store');
    return reply.code(ride ? 200 : 404).send(sharedRidePage(ride?.record ?? null));
  });

  server.post('/api/rides/:id/rider-location', async request => {
    const ride = rideOf(request);
    const body = new Fields(request.body);
    // The passenger's place is taken only until the ride starts. The assignment is checked before
    // anything is stored, so a place meant for a former driver does not reach the next one.
    if (!['assigned', 'waiting'].includes(ride.record.status)) throw new Refusal(409, 'Курсът вече е започнал.');
    checkAssignment(ride, body);
    const accuracy = body.number('accuracy');
    // A value of exactly 100 still passes.
    if (accuracy > 100) throw new Refusal(422, 'Позицията не е достатъчно точна.');
    const {lat, lng} = pointFrom(request.body);
    ride.riderLocation = {lat, lng, accuracy, observed_at: body.text('observed_at')};
    return {ok: true};
  });

  server.delete('/api/rides/:id/rider-location', async request => {
    rideOf(request).riderLocation = null;
    return {ok: true};
  });

  server.post('/api/rides/:id/rate', async request => {
    const ride = rideOf(request);
    const body = new Fields(request.body);
    const score = body.number('score');
    if (ride.record.status !== 'completed') throw new Refusal(409, 'Оценката е възможна след края на курса.');
    // `isInteger` also turns away 4.5 and NaN, which the two comparisons alone would let through.
    if (!Number.isInteger(score) || score < 1 || score > 5) throw new Refusal(422, 'Избери от 1 до 5 звезди.');
    // A rating is final: a second one is refused and does not replace the first.
    if (ride.record.passenger_rating) throw new Refusal(409, 'Оценката вече е записана.');
    const tags = body.list('tags').filter(tag => typeof tag === 'string');
    desk.change(ride, {passenger_rating: {score, tags, comment: body.text('comment', 500)}});
    return {ok: true};
  });

  server.get('/api/rides/:id/receipt', async (request): Promise<Receipt> => desk.receipt(rideOf(request)));

  server.get('/api/rides/:id/driver-portrait', async (request): Promise<DriverPortrait> => {
    const ride = rideOf(request);
    checkAssignment(ride, new Fields(request.query));
    const {driver} = ride.record;
    // Drivers without a revision have no portrait, and the client gets a 404 instead of a drawing.
    if (!driver?.portrait_revision) throw new Refusal(404, 'Няма снимка.');
    return {revision: driver.portrait_revision, photo: await drawPortrait(driver)};
  });
}

/**
 * The estimate and the order read the trip through this one function, so both understand the same
 * body in the same way.
 */
function quoteFrom(body: Fields): Quote {
  const planned = body.text('scheduled_for');
  // No time means a ride for now. `new Date` does not throw on unreadable text but gives a date
  // whose time is NaN, so that has to be asked for before the date is passed on.
  const scheduledFor = planned ? new Date(planned) : null;
  if (scheduledFor && Number.isNaN(scheduledFor.getTime())) throw new Refusal(400, 'Часът не е валиден.');
  return {
    pickup: body.point('pickup'),
    dropoff: body.point('dropoff'),
    stops: body.list('stops').map(pointFrom),
    scheduledFor,
    vehiclePickupToken: body.text('vehicle_pickup_token'),
  };
}
