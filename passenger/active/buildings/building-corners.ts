/** How far a building's corners are rounded, in metres, by the renderer's own volumes and by the close coat alike. */
export const PASSENGER_BUILDING_CORNER_METRES = 0.9;
