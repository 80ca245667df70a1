export {lookupPickupStreet} from './street-lookup.ts';
