import {preloadWelcomePicture} from './preload.ts';
import {warmMapEarly} from './warm-map-early.ts';

const early = warmMapEarly(document, fetch.bind(window), () => localStorage.getItem('kx_passenger_access'));
if (early) window.OstrelPassengerMapStartup = early;
else preloadWelcomePicture();
