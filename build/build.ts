import {buildClient} from './client.ts';

const {version} = await buildClient({force: true});
console.log(`Built release ${version} into dist/client`);
