import {page} from '../page-scope.ts';

export type FlatMapWidget = typeof import('leaflet');

/** The 2D map widget, which the page loads as a script of its own. */
export function flatMapWidget(): FlatMapWidget {
  if (!page.L) throw new Error('The flat map widget is not on the page.');
  return page.L;
}

declare global {
  interface PageNames {
    /** Absent when its script did not load: then there is no flat map either. */
    L: FlatMapWidget;
  }
}
