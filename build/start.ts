import {startService} from '../local-service/main.ts';
import {buildClient, OUTPUT} from './client.ts';

await buildClient();
const service = await startService({client: OUTPUT, port: Number(process.env['PORT'] ?? 4180)});
console.log(service.welcome);
console.log(`Ready: ${service.address}`);

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void service.close().finally(() => process.exit(0)));
}
