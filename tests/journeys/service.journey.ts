/*
 * Proves the groundwork of the other journeys: the token that `signIn` stores is read back in the
 * page and sent with plain requests, and the service must answer with the same passenger and ride.
 */
import {expect, test} from './service.ts';

test('a stored session is accepted by the service from within the page', async ({page, signIn, control, phone}) => {
  const {user} = await signIn(page);
  const ride = control.order({phone, status: 'assigned', hold: true});
  await page.goto('/');
  const answers = await page.evaluate(async () => {
    const headers = {Authorization: `Bearer ${localStorage.getItem('kx_passenger_access')}`};
    const read = async (path: string) => (await fetch(path, {headers})).json();
    return {me: await read('/api/me'), active: await read('/api/rides/active')};
  });
  expect(answers).toMatchObject({me: {id: user.id}, active: {id: ride.id, status: 'assigned'}});
});
