import {page} from '../page-scope.ts';

export type FlatMapWidget = typeof import('leaflet');

/** The 2D map widget, once `fetchFlatMapWidget` has brought it. */
export function flatMapWidget(): FlatMapWidget {
  if (!page.L) throw new Error('The flat map widget is not on the page.');
  return page.L;
}

declare global {
  interface PageNames {
    /** There from the first flat map on. */
    L: FlatMapWidget;
  }
}
