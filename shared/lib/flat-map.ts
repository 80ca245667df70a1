import type {LatLngTuple, Map as LeafletMap, TileLayer} from 'leaflet';
import {inTime} from '../in-time.ts';
import {whenFetched} from '../late-script.ts';
import {page} from '../page-scope.ts';
import type {FlatMapConfig, PublicConfig} from '../records.ts';
import {coordinateGrid, SILENT, verifiedTiles} from './flat-map-tiles.ts';
import {type FlatMapWidget, flatMapWidget} from './flat-map-widget.ts';
import {PLOVDIV} from './formats.ts';
import {esc, icon} from './page.ts';
import {ostrelAssetUrl} from './release.ts';

const CONFIGURATION_WAIT = 10_000; // ms

const fetchWidget = whenFetched('/vendor/leaflet.js', () => page.L);
let widgetSheet: Promise<unknown> | undefined;

/** Brings the widget that draws the flat map. Few phones ever need one, so whoever makes a map asks for it first. */
export async function fetchFlatMapWidget(): Promise<void> {
  widgetSheet ??= addWidgetSheet();
  await Promise.all([fetchWidget(), widgetSheet]);
}

function addWidgetSheet(): Promise<unknown> {
  const sheet = document.createElement('link');
  sheet.rel = 'stylesheet';
  sheet.href = ostrelAssetUrl('/vendor/leaflet.css');
  document.head.prepend(sheet); // the page's own sheets refine it
  return new Promise(settle => {
    sheet.onload = sheet.onerror = settle;
  });
}

let configuration: Promise<Partial<FlatMapConfig>> | null = null;

/** The flat map's part of the public configuration: asked for once, and again after a failure. */
export function loadPublicMapConfig(reload = false): Promise<Partial<FlatMapConfig>> {
  if (configuration && !reload) return configuration;
  const asked = askConfiguration();
  configuration = asked;
  asked.catch(() => {
    if (configuration === asked) configuration = null;
  });
  return asked;
}

async function askConfiguration(): Promise<Partial<FlatMapConfig>> {
  const ask = async (): Promise<PublicConfig | null> => {
    const answer = await fetch('/api/public/config');
    return answer.ok ? answer.json() : Promise.reject(answer);
  };
  const config = await inTime(ask(), CONFIGURATION_WAIT).catch(() => {
    throw new Error('Не успяхме да заредим настройките на картата.');
  });
  return config?.map ?? {};
}

/**
 * The flat map for devices without the 3D one: an exact grid of coordinates, and over it the provider's streets for as
 * long as every tile of them really loads. Its own failures stay inside its notice.
 */
export function createMap(
  elId: string | HTMLElement,
  center: readonly [lat: number, lng: number] = PLOVDIV,
  zoom = 14,
): LeafletMap {
  const L = flatMapWidget();
  const map = L.map(elId, {zoomControl: false, attributionControl: true}).setView([...center] as LatLngTuple, zoom);
  const container = map.getContainer();
  const onPhone = document.body.matches('.passenger-app, .driver-app');
  const notice = providerNotice(() => void configure(true));
  let provider: TileLayer | null = null;
  let removed = false;

  map.attributionControl.setPrefix(false);
  coordinateGrid(L).addTo(map);
  const corner = new L.Control({position: 'topright'});
  corner.onAdd = () => notice.element;
  corner.addTo(map);
  keepTouches(L, notice.element);
  if (onPhone) foldCredits(L, map);
  map.on('unload', () => {
    removed = true;
    delete container.dataset['mapState'];
  });
  void configure();
  return map;

  async function configure(reload = false) {
    dropProvider();
    container.dataset['mapState'] = 'coordinates';
    notice.say('Зареждаме картата…');
    notice.element.hidden = onPhone;
    try {
      const config = await loadPublicMapConfig(reload);
      if (!removed) addProvider(config);
    } catch (failure) {
      showUnavailable((failure instanceof Error && failure.message) || SILENT);
    }
  }

  function addProvider({tile_url: template, unavailable_reason: reason, max_zoom, ...credits}: Partial<FlatMapConfig>) {
    if (!template) return showUnavailable(reason || 'Картовият доставчик не е настроен.');
    if (!isTileTemplate(template)) return showUnavailable('Невалидна настройка на картата.');

    const layer = verifiedTiles(L, template, {maxZoom: max_zoom || 19, attribution: creditMarkup(credits)});
    layer.on('tileerror', ({error}) => {
      if (layer === provider) showUnavailable(error?.message || SILENT);
    });
    layer.on('tileload', () => {
      if (layer !== provider) return;
      notice.element.hidden = true;
      container.dataset['mapState'] = 'available';
      map.fire('basemapstatus', {available: true});
    });
    provider = layer;
    layer.addTo(map);
  }

  function dropProvider() {
    const layer = provider;
    provider = null;
    layer?.remove();
  }

  function showUnavailable(message: string) {
    if (removed) return;
    dropProvider();
    notice.say(`${message} Показваме координати и реалните оперативни позиции.`, {retry: true});
    notice.element.hidden = false;
    container.dataset['mapState'] = 'coordinates';
    map.fire('basemapstatus', {available: false, message});
  }
}

const isTileTemplate = (template: string) =>
  template.startsWith('https://') && ['{x}', '{y}', '{z}'].every(part => template.includes(part));

function creditMarkup({attribution, attribution_url: address}: Partial<FlatMapConfig>): string {
  const text = esc(attribution);
  if (!address?.startsWith('https://')) return text;
  return `<a href="${esc(address)}" target="_blank" rel="noopener noreferrer">${text}</a>`;
}

/** What the passenger should know of the streets' provider, with a way to try again or to have the map free. */
function providerNotice(retry: () => void) {
  const element = document.createElement('div');
  element.className = 'map-provider-status';
  element.setAttribute('role', 'status');
  const text = document.createElement('span');
  const again = document.createElement('button');
  again.type = 'button';
  again.textContent = 'Опитай отново';
  again.addEventListener('click', retry);
  const close = document.createElement('button');
  close.type = 'button';
  close.ariaLabel = 'Затвори';
  close.innerHTML = icon('x');
  close.addEventListener('click', () => {
    element.hidden = true;
  });
  element.append(text, close, again);

  return {
    element,
    say(message: string, {retry: offered = false} = {}) {
      text.textContent = message;
      again.hidden = !offered;
    },
  };
}

/** On a phone the credits would cover the streets, so they wait behind a sign and fold away when the map moves. */
function foldCredits(L: FlatMapWidget, map: LeafletMap) {
  const credits = map.attributionControl.getContainer();
  if (!credits) return;
  const fold = document.createElement('details');
  fold.className = 'leaflet-control mobile-map-credits';
  const sign = document.createElement('summary');
  sign.textContent = 'ⓘ';
  const name = () => {
    sign.ariaLabel = document.documentElement.lang === 'en' ? 'Map sources' : 'Източници на картата';
  };
  name();
  credits.replaceWith(fold);
  fold.append(sign, credits);
  keepTouches(L, fold);

  document.addEventListener('passenger-language-change', name);
  map.on('unload', () => document.removeEventListener('passenger-language-change', name));
  map.on('movestart', () => {
    fold.open = false;
  });
}

/** Taps and scrolls on a control are not meant for the map below it. */
function keepTouches(L: FlatMapWidget, element: HTMLElement) {
  L.DomEvent.disableClickPropagation(element);
  L.DomEvent.disableScrollPropagation(element);
}

declare global {
  interface PageNames {
    createMap: typeof createMap;
    fetchFlatMapWidget: typeof fetchFlatMapWidget;
    loadPublicMapConfig: typeof loadPublicMapConfig;
  }
}
