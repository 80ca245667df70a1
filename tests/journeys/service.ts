import {test as base, expect} from '@playwright/test';
import {OUTPUT} from '../../build/client.ts';
import {type RunningService, startService} from '../../local-service/main.ts';

export {expect};

/** Each worker of the test runner has a service of its own, so journeys never meet each other's passengers. */
export const test = base.extend<{consoleProblems: string[]}, {service: RunningService}>({
  service: [
    // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names of what a fixture needs from here
    async ({}, use) => {
      const service = await startService({client: OUTPUT, port: 0});
      await use(service);
      await service.close();
    },
    {scope: 'worker'},
  ],
  baseURL: async ({service}, use) => use(service.address),
  /** Errors and warnings on the page's console; a journey that expects none ends with an empty list. */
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
