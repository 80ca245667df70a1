import {dirname, join} from 'node:path';
import {defineConfig} from '@playwright/test';
import {BROWSER_ARGUMENTS, PHONE} from './build/chromium.ts';
import {OUTPUT} from './build/client.ts';

export default defineConfig({
  testDir: 'tests/journeys',
  testMatch: '**/*.journey.ts',
  outputDir: join(dirname(OUTPUT), 'test-results'), // beside the client that is tested
  fullyParallel: true,
  forbidOnly: Boolean(process.env['CI']),
  retries: process.env['CI'] ? 1 : 0,
  workers: '50%', // the other cores draw the maps
  timeout: 90_000,
  expect: {timeout: 20_000}, // what a busy machine may take for one answer
  reporter: [['list']],
  use: {
    ...PHONE,
    deviceScaleFactor: 1, // a finer picture only takes longer where no graphics card draws it
    screenshot: 'only-on-failure',
    launchOptions: {
      executablePath: process.env['CHROMIUM'],
      args: BROWSER_ARGUMENTS,
    },
  },
});
