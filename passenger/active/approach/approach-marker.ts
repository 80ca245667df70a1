/*
 * Shows the coming car's state as a single label on either kind of map, and speaks it through a
 * callback. Each `paint` call either clears the label or builds it once, then updates its place,
 * expiry, picture and words in situ. The two map adapters at the end hide their libraries behind
 * the same `move` and `remove`. The label and the last spoken description are kept between calls,
 * so repeated paints of one state change little and say nothing new.
 */
import {Marker} from 'maplibre-gl';
import {flatMapWidget} from '../../../shared/lib/flat-map-widget.ts';
import {serviceNow} from '../../../shared/service-clock.ts';
import {localeText} from '../map-scene/map-marks.ts';
import type {FlatMap, LatLng, RendererMap} from '../types.ts';
import type {ApproachState, RoadProblem} from './approach-activity.ts';

type Kind = RoadProblem | 'signal' | 'stopped';

/** What the label shows, and what is said; the second pair when the car is there already. */
interface Wording {
  title: string;
  summary: string;
  /**
   * Without a `here` variant the ordinary words are used. `delay` has only the summary, so its
   * title stays the same when the car is in it.
   */
  hereTitle?: string;
  hereSummary?: string;
}

/**
 * These are the source texts handed to `localeText` at each paint. Translating them here would
 * freeze the language at load time.
 */
const WORDS: Record<Kind, Wording> = {
  signal: {title: 'Спряла до светофар', summary: 'Колата е спряла до светофар'},
  stopped: {title: 'Спряла кола', summary: 'Колата е спряла'},
  traffic: {
    title: 'Трафик напред',
    summary: 'Натоварен участък по маршрута',
    hereTitle: 'Колата е в трафик',
    hereSummary: 'Колата е в натоварен участък',
  },
  delay: {title: 'Забавяне', summary: 'Забавяне по маршрута', hereSummary: 'Забавяне в този участък'},
  works: {title: 'Ремонт', summary: 'Ремонт по маршрута', hereSummary: 'Колата е в участък с ремонт'},
  incident: {title: 'Произшествие', summary: 'Произшествие по маршрута', hereSummary: 'Произшествие в този участък'},
  closure: {title: 'Затворен участък', summary: 'Затворен участък по маршрута'},
};

const TRAFFIC = '<path d="M3 5h5m4 0h5M5.5 10h9M3 15h3m4 0h7"/>';

/** In a square of 20. The lights are off: nobody here knows their colour. */
const PICTOGRAMS: Record<Kind, string> = {
  signal:
    '<rect x="6.5" y="2" width="7" height="13" rx="3"/><path d="M10 15v3.500M10 5.200v.01M10 8.500v.01M10 11.800v.01"/>',
  stopped: '<path d="M7.5 5v10M12.5 5v10"/>',
  traffic: TRAFFIC,
  delay: TRAFFIC,
  works: '<path d="M7.5 4h5L15 16H5zM3 16h14M6.3 10h7.4"/>',
  incident: '<path d="M10 3.2 17.5 16.300h-15zM10 8v4M10 14.100v.01"/>',
  closure: '<circle cx="10" cy="10" r="7.2"/><path d="M6.5 10h7"/>',
};

/**
 * What `paint` last applied. The click handler reads `place` and `expires` from here at the moment
 * of the tap.
 */
interface Label {
  map: RendererMap | FlatMap;
  button: HTMLButtonElement;
  pictogram: SVGElement;
  title: HTMLElement;
  marker: {move(place: LatLng): void; remove(): void};
  place: LatLng;
  /** ms since the epoch, by the service's clock */
  expires: number;
}

/** A small label on the map, at the place where the coming car stands or will be held up; a tap looks closer. */
export class ApproachMapMarker {
  readonly #focus: (place: LatLng) => void;
  readonly #announce: (text: string) => void;
  #label: Label | null = null;
  /**
   * The last text announced, already translated; empty when there is nothing to take back.
   */
  #description = '';

  constructor(focus: (place: LatLng) => void, announce: (text: string) => void) {
    this.#focus = focus;
    this.#announce = announce;
  }

  /** `below` hangs the label under its place, where something else stands above it. */
  paint(map: RendererMap | FlatMap | null, flat: boolean, state: ApproachState | null, below = false): void {
    if (!map || !state || state.kind === 'moving') {
      this.clear();
      return;
    }
    const {kind, expires} = state;
    // Road problems carry `focus`, while a standing car carries `point`.
    const place = 'focus' in state ? state.focus : state.point;
    // A marker belongs to the map it was added to. Clearing also forgets the description, so the
    // label on the new map is announced again even with equal words.
    if (this.#label && this.#label.map !== map) this.clear();
    this.#label ??= this.#build(map, flat, place);
    const label = this.#label;
    // Compared by value, since a new state can bring a new object with the same coordinates. This
    // must come before `label.place` is overwritten.
    if (label.place.lat !== place.lat || label.place.lng !== place.lng) label.marker.move(place);
    label.place = place;
    label.expires = expires;
    label.button.parentElement?.toggleAttribute('data-below', below);

    // A fresh button has no kind yet, so its empty picture is filled on the first paint and
    // afterwards only when the kind changes.
    if (label.button.dataset['kind'] !== kind) {
      label.button.dataset['kind'] = kind;
      label.pictogram.innerHTML = PICTOGRAMS[kind];
    }
    const words = WORDS[kind];
    const here = 'here' in state && state.here;
    const title = localeText((here && words.hereTitle) || words.title);
    if (label.title.textContent !== title) label.title.textContent = title;
    this.#describe(
      label.button,
      (here && words.hereSummary) || words.summary,
      'minutes' in state ? state.minutes : null,
    );
  }

  /** Said once, for as long as it stays true. */
  #describe(button: HTMLElement, summary: string, minutes: number | null): void {
    // Null and 0 both leave the delay out; 3 adds a second sentence that ends in "+3 мин".
    const delay = minutes ? `. ${localeText('Прогнозно забавяне по маршрута')} +${minutes} ${localeText('мин')}` : '';
    const description = localeText(summary) + delay;
    // The translated text is compared, so a change of language counts as something new to say.
    if (description === this.#description) return;
    this.#description = description;
    button.setAttribute('aria-label', description);
    button.title = description;
    this.#announce(description);
  }

  /**
   * The empty announcement withdraws the last one, and is made only if something was said. A
   * second call in a row therefore stays silent.
   */
  clear(): void {
    this.#label?.marker.remove();
    this.#label = null;
    if (this.#description) this.#announce('');
    this.#description = '';
  }

  #build(map: RendererMap | FlatMap, flat: boolean, place: LatLng): Label {
    const anchor = document.createElement('div');
    anchor.className = 'ride-road-anchor';
    anchor.innerHTML =
      '<button class="ride-road-marker" type="button"><span class="ride-road-face"><svg viewBox="0 0 20 20" aria-hidden="true"></svg><span></span></span></button>';
    // `span > span` matches the inner span alone, because the outer one is a child of the button.
    const [button, pictogram, title] = ['button', 'svg', 'span > span'].map(part => anchor.querySelector(part));
    if (
      !(button instanceof HTMLButtonElement) ||
      !(pictogram instanceof SVGElement) ||
      !(title instanceof HTMLElement)
    ) {
      throw new Error('The label is incomplete.');
    }
    button.addEventListener('click', event => {
      event.stopPropagation(); // for the map it would be a tap on the ground
      // Looks the label up now instead of using the `place` given to `#build`, so a tap after a
      // move goes to the new place. At `expires` itself the tap no longer counts.
      if (this.#label && serviceNow() < this.#label.expires) this.#focus(this.#label.place);
    });
    // `flat` is used only while building, and the casts rely on it matching the map that was
    // passed.
    const marker = flat ? onFlatMap(map as FlatMap, anchor, place) : onMap(map as RendererMap, anchor, place);
    // With an expiry of 0 no tap would count; `paint` sets the real one straight after building.
    return {map, button, pictogram, title, marker, place, expires: 0};
  }
}

function onMap(map: RendererMap, element: HTMLElement, {lng, lat}: LatLng): Label['marker'] {
  const marker = new Marker({element, anchor: 'center', rotationAlignment: 'viewport', pitchAlignment: 'viewport'});
  marker.setLngLat([lng, lat]).addTo(map);
  // The style sheet keeps the words on the screen where their place is close to its edge.
  const follow = () => element.style.setProperty('--road-x', `${Math.round(map.project(marker.getLngLat()).x)}px`);
  follow();
  map.on('move', follow);
  return {
    move(place) {
      marker.setLngLat([place.lng, place.lat]);
      // Moving the marker is no movement of the map, so the `move` event would not refresh the
      // offset.
      follow();
    },
    remove() {
      // Needs the same function that was given to `on`, or the map would go on calling it for a
      // removed label.
      map.off('move', follow);
      marker.remove();
    },
  };
}

/**
 * Latitude comes first for this widget, the reverse of `setLngLat` above.
 */
function onFlatMap(map: FlatMap, html: HTMLElement, {lat, lng}: LatLng): Label['marker'] {
  const widget = flatMapWidget();
  const icon = widget.divIcon({className: 'ride-road-icon', html, iconSize: [0, 0]});
  const marker = widget.marker([lat, lng], {icon, interactive: false, keyboard: false, zIndexOffset: 100});
  marker.addTo(map);
  return {move: place => marker.setLatLng([place.lat, place.lng]), remove: () => marker.remove()};
}
