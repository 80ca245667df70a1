import {buildClient} from './client.ts';

const {version} = await buildClient({release: true});
console.log(`Built release ${version} into dist/client`);
