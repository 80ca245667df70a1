import {defineConfig} from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{shared,passenger,local-service,art,build}/**/*.test.ts'],
    setupFiles: 'tests/page-end.ts',
    testTimeout: 60_000, // ends what hangs; a busy machine may take long for what doesn't
    hookTimeout: 60_000,
    env: {TZ: 'America/New_York'}, // far from Sofia, so that a time that follows the device's clock shows
  },
});
