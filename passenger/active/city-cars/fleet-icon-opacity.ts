import {expression} from '../style/style-expressions.ts';

/** Up to here the map gathers cars into clusters. */
export const FIRST_UNCLUSTERED_ZOOM = 14;

/** The flat icons of free cars give way to the city's own cars. */
export const passengerFleetIconOpacity = expression('step', ['zoom'], 1, FIRST_UNCLUSTERED_ZOOM, 0);
