/** The surfaces of a way that count as stone paving. */
export const STONE_PAVING_TYPES = Object.freeze(['sett', 'cobblestone', 'unhewn_cobblestone', 'paving_stones']);
