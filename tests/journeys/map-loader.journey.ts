/*
 * Follows a map whose engine fails to load and then becomes available. One route aborts the
 * engine's file or serves `BARE_MAP` in its place, and another serves MapLibre from the installed
 * package. The first scene stays on the page and is retried, then a second one is opened, and both
 * must show the rider's position.
 */
import {readFileSync} from 'node:fs';
import type {page as names} from '../../shared/page-scope.ts';
import {expect, test} from './service.ts';

const ENGINE = '**/shared/maps/mobility-renderer.js*';

/** A map as bare as the renderer makes it, in place of the engine. */
const BARE_MAP = `
  import {Map} from '/renderer/maplibre-gl.mjs';
  export class MapScene {
    constructor(container, options) {
      this.map = new Map({container, center: [24.75, 42.14], zoom: 15, style: {
        version: 8, sources: {}, layers: [{id: 'land', type: 'background', paint: {'background-color': '#17191b'}}],
      }});
      this.ready = this.map.once('load');
      options.onStatus?.('ready', '');
    }
    getMap() { return this.map; }
    getFlatMap() { return null; }
    whenRendered() { return this.map.once('idle'); }
  }
  export {MapScene as Scene};
`;

test('a map whose engine could not be loaded says so, and it and the next one show the rider once it can', async ({
  page,
}) => {
  // The route reads this at each request, so changing it later is enough to bring the engine back.
  let offline = true;
  await page.route(ENGINE, route =>
    offline ? route.abort() : route.fulfill({contentType: 'text/javascript', body: BARE_MAP}),
  );
  // The bare map imports MapLibre from this path; the last segment of a request names the file in
  // the package.
  await page.route('**/renderer/*', route =>
    route.fulfill({
      contentType: 'text/javascript',
      body: readFileSync(`node_modules/maplibre-gl/dist/${new URL(route.request().url()).pathname.split('/').pop()}`),
    }),
  );
  await page.goto('/');
  const open = () =>
    page.evaluate(async () => {
      const {createMobilityScene, RiderGpsLayer} = globalThis as unknown as typeof names;
      const container = document.createElement('div');
      container.style.cssText = 'position: fixed; inset: 0; z-index: 99999';
      document.body.append(container);
      const reports: string[] = [];
      const map = createMobilityScene?.(container, {onStatus: (kind, text) => reports.push(`${kind} ${text}`)});
      const gps = RiderGpsLayer?.create({getScene: () => map});
      // Given while the engine may still be missing, so the position has to be kept until there is
      // a map to draw it on.
      gps?.set({lat: 42.14, lng: 24.75, accuracy: 60, observed_at: Date.now()});
      // `ready` rejects when the engine fails; swallowing that lets the reports be read.
      await map?.ready.catch(() => {});
      const drawn = async () => {
        await map?.whenRendered();
        const found = map?.getMap()?.queryRenderedFeatures({layers: ['rider-gps-dot', 'rider-gps-accuracy']});
        return found?.map(({properties}) => properties['kind']);
      };
      const retry = async () => {
        map?.retry();
        await map?.ready;
        return {reports, drawn: await drawn()};
      };
      // Keeps the first map within reach of a later `evaluate`. A second `open` overwrites it, so
      // the retry must come before that.
      Object.assign(globalThis, {retry});
      return {reports, drawn: await drawn()};
    });

  expect(await open()).toEqual({reports: ['error Картата не се зареди. Опитай отново.'], drawn: undefined});
  offline = false;
  // The list runs on from the first attempt, so the old error stands first.
  expect(await page.evaluate('retry()')).toEqual({
    reports: ['error Картата не се зареди. Опитай отново.', 'error ', 'ready '],
    drawn: ['gps', 'accuracy'],
  });
  expect(await open()).toEqual({reports: ['ready '], drawn: ['gps', 'accuracy']});
});
