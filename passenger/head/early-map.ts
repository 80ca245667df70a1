/*
 * Queues the ride's screen ahead of the map's engine, as timeouts fire in order; the welcome
 * picture loads only when no early map starts.
 */
import {preloadRideScreen, preloadWelcomePicture} from './preload.ts';
import {wasUnderWay} from './under-way.ts';
import {warmMapEarly} from './warm-map-early.ts';

const signedIn = () => localStorage.getItem('kx_passenger_access');
if (wasUnderWay() && signedIn()) preloadRideScreen();
const early = warmMapEarly(document, fetch.bind(window), signedIn);
if (early) window.OstrelPassengerMapStartup = early;
else preloadWelcomePicture();
