/*
 * Publishes the glass of the account drawer only where its three elements and ResizeObserver
 * exist. The pictures are warmed regardless of that.
 */
import {$} from '../../shared/lib/page.ts';
import {publish} from '../../shared/page-scope.ts';
import {createMenuGlass} from './menu-glass.ts';
import {warmMenuPictures} from './menu-pictures.ts';

const screen = $('#s-menu');
const panel = $('#s-menu > .menu-panel');
const glass = $('#menu-map-glass');
/**
 * Only set while a classic script first runs; a later callback would read null.
 */
const own = document.currentScript;

if (screen && panel && glass && 'ResizeObserver' in globalThis) {
  publish({OstrelPassengerMenuGlass: createMenuGlass(screen, panel, glass)});
}
if (own instanceof HTMLScriptElement && own.src) warmMenuPictures(own.src);

declare global {
  interface PageNames {
    /** The picture of the city in the account drawer. */
    OstrelPassengerMenuGlass: ReturnType<typeof createMenuGlass>;
  }
}
