import {test as base, expect, type Page} from '@playwright/test';
import {OUTPUT} from '../../build/client.ts';
import type {Control} from '../../local-service/control.ts';
import {type RunningService, startService} from '../../local-service/main.ts';
import type {SessionGrant} from '../../shared/records.ts';

export {expect};

interface JourneyFixtures {
  /** Errors and warnings on the page's console; a journey that expects none ends with an empty list. */
  consoleProblems: string[];
  /** What a journey may do to the service from behind; everything but rides and people is taken back at its end. */
  control: Control;
  /** A phone number of the journey's own, so that no other journey's rides or places show. */
  phone: string;
  /**
   * Stores a fresh session before the page loads, as if the passenger had signed in earlier. Call it before
   * `page.goto`; the passenger is new unless a phone number names one.
   */
  signIn: (page: Page, phone?: string) => Promise<SessionGrant>;
}

let passengers = 0;

/** Each worker of the test runner has a service of its own, so journeys never meet each other's passengers. */
export const test = base.extend<JourneyFixtures, {service: RunningService}>({
  service: [
    // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names of what a fixture needs from here
    async ({}, use) => {
      const service = await startService({
        client: OUTPUT,
        port: 0,
        speed: 1,
        control: true,
        directSignIn: true,
        print: () => {},
      });
      await use(service);
      await service.close();
    },
    {scope: 'worker'},
  ],
  baseURL: async ({service}, use) => use(service.address),
  control: [
    async ({service}, use) => {
      await use(service.control);
      service.control.reset();
    },
    {auto: true},
  ],
  // biome-ignore lint/correctness/noEmptyPattern: as above
  phone: async ({}, use) => use(`+35988999${String(1000 + ++passengers)}`),
  signIn: async ({control, phone: own}, use) =>
    use(async (page, phone = own) => {
      const grant = control.signIn({phone});
      await page.addInitScript(({access_token, refresh_token, user}) => {
        // Only the first load: later ones go on with what the client has stored since.
        if (sessionStorage.getItem('journey-signed-in')) return;
        sessionStorage.setItem('journey-signed-in', '1');
        localStorage.setItem('kx_passenger_session_identity', 'journey');
        localStorage.setItem('kx_passenger_access', access_token);
        localStorage.setItem('kx_passenger_refresh', refresh_token);
        localStorage.setItem('kx_passenger_user', JSON.stringify(user));
      }, grant);
      return grant;
    }),
  consoleProblems: [
    async ({page}, use) => {
      const problems: string[] = [];
      page.on('console', message => {
        if (message.type() === 'error' || message.type() === 'warning') problems.push(message.text());
      });
      page.on('pageerror', error => problems.push(String(error)));
      await use(problems);
    },
    {auto: true},
  ],
});
