// A thread starts on a bare Node, whatever reads TypeScript for the program that opens it.
import {register} from 'tsx/esm/api';

register();
await import('./map-drawer.ts');
