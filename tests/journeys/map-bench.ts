/*
 * Puts a tool object named `bench` on a page of the app, with which tests open map scenes inside
 * the browser and wait for them to come to rest. Callers await `openBench` first and then use
 * `bench` within `page.evaluate`. The scenes share one list of reports and lie over the app in
 * fixed containers.
 */
import type {Page} from '@playwright/test';
import type {CityParts} from '../../passenger/active/map-scene/city-parts.ts';
import type {MapScene} from '../../passenger/active/map-scene/map-scene.ts';
import type {MapSceneOptions} from '../../shared/mobility-map/contract.ts';
import type {page as names} from '../../shared/page-scope.ts';

interface Bench {
  open(options?: MapSceneOptions, parts?: CityParts): MapScene;
  /** Every report of every map, oldest first. */
  reports: string[];
  /** Settles when the map has nothing left to draw. */
  still(scene: MapScene): Promise<void>;
}

/** Maps on a page of their own, over the whole screen. */
export async function openBench(page: Page, problems: string[] = []): Promise<void> {
  await page.goto('/', {waitUntil: 'networkidle'});
  // Emptied in place, because the caller holds this same array and checks it later.
  problems.length = 0; // the page's own
  await page.evaluate(async () => {
    const {ostrelAssetUrl} = globalThis as unknown as typeof names;
    const address = '/shared/maps/mobility-renderer.js';
    const engine: {MapScene: typeof MapScene} = await import(ostrelAssetUrl?.(address) ?? address);
    const reports: string[] = [];
    const tools: Bench = {
      reports,
      open(options = {}, parts) {
        const container = document.createElement('div');
        container.className = 'bench-map';
        container.style.cssText = 'position: fixed; inset: 0; z-index: 99999';
        document.body.append(container);
        // Counted after the append, so the first map is number 1.
        const number = document.querySelectorAll('.bench-map').length;
        return new engine.MapScene(
          container,
          {
            appearance: 'passenger-ride',
            bookingMap: true,
            qualityLocked: false,
            qualityPreference: 'high',
            displayMode: '2d',
            // An empty text leaves out the colon, as in "1 ready". The caller's options are spread
            // after this, so an `onStatus` of their own replaces the reporting.
            onStatus: (kind, text) => reports.push(`${number} ${kind}${text && `: ${text}`}`),
            ...options,
          },
          parts,
        );
      },
      async still(scene) {
        const frame = () => new Promise(resolve => requestAnimationFrame(resolve));
        await scene.ready;
        // A flat map ends this wait too; `getMap` is then expected to give nothing, and the steps
        // below are skipped.
        while (!scene.hasGeography(false) && !scene.getFlatMap()) await frame();
        const map = scene.getMap();
        let frames = 0;
        const drawn = () => {
          frames = 0;
        };
        map?.on('render', drawn);
        // Each render sets the count back to zero, so the loop ends only after twenty animation
        // frames in a row without one, with the map loaded.
        while (map && (frames++ < 20 || !map.loaded())) await frame(); // nothing drawn, nothing on its way
        map?.off('render', drawn);
      },
    };
    Object.assign(globalThis, {bench: tools});
  });
}

declare global {
  // Only `var` makes the name a property of `globalThis` for the type checker.
  var bench: Bench;
}
