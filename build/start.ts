/*
 * Builds the client, then serves that output until a signal stops the service.
 */
import {startService} from '../local-service/main.ts';
import {buildClient, OUTPUT} from './client.ts';

const port = Number(process.env['PORT'] ?? 4180);

await buildClient();
const service = await startService({client: OUTPUT, port}).catch((failure: NodeJS.ErrnoException) => {
  if (failure.code !== 'EADDRINUSE') throw failure;
  console.error(`Port ${port} is taken. Choose another one: PORT=${port + 1} npm start`);
  process.exit(1);
});
console.log(service.welcome);
console.log(`Ready: ${service.address}`);

// `once` removes its listener after the first signal, so a second Ctrl+C ends a process whose
// closing hangs.
for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void service.close().finally(() => process.exit(0)));
}
