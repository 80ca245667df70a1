/*
 * Builds the client as a release and prints its version and folder.
 */
import {relative} from 'node:path';
import {buildClient, OUTPUT} from './client.ts';
import {ROOT} from './page-scripts.ts';

const {version} = await buildClient({release: true});
console.log(`Built release ${version} into ${relative(ROOT, OUTPUT)}`);
