/** The address of a place that was only pointed at on the map; its coordinates tell nobody anything. */
export const isBarePin = (address: string | null | undefined): boolean =>
  address?.startsWith('Избрана точка:') === true;
