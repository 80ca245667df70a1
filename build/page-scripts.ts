import {fileURLToPath} from 'node:url';

export const ROOT = fileURLToPath(new URL('..', import.meta.url));

export interface ServedFile {
  /** Address on the site, without the release query. */
  path: string;
  /** Source, relative to the project; a folder of a package counts as well. */
  source: string;
}

interface PageFile extends ServedFile {
  /**
   * The first screen does without it. `passenger/app/rest-of-page.ts` brings it once that screen stands, or at once for a
   * passenger who is under way.
   */
  soon?: boolean;
}

/**
 * The page's scripts in the order in which they run; those that come soon run after all others. Each is an output of
 * its own, so one that does not arrive or throws takes down only itself. The page's tags and the offline list are made
 * from this table.
 */
export const PAGE_SCRIPTS: PageFile[] = [
  {path: '/shared/offline-shell.js', source: 'shared/offline-shell/index.ts'},
  {path: '/shared/native-ride-updates.js', source: 'shared/native-ride-updates/index.ts', soon: true},
  {path: '/shared/lib.js', source: 'shared/lib/index.ts'},
  {path: '/shared/ride-bottom-sheet.js', source: 'shared/ride-bottom-sheet/index.ts'},
  {path: '/shared/mobility-map.js', source: 'shared/mobility-map/index.ts'},
  {path: '/appearance.js', source: 'passenger/appearance/index.ts'},
  {path: '/welcome-photo.js', source: 'passenger/welcome-photo/index.ts'},
  {path: '/ride-updates.js', source: 'passenger/ride-updates/index.ts', soon: true},
  {path: '/shared/vehicle-presentation.js', source: 'shared/vehicle-presentation/index.ts', soon: true},
  {path: '/find-vehicle.js', source: 'passenger/find-vehicle/index.ts', soon: true},
  {path: '/boarding.js', source: 'passenger/boarding/index.ts', soon: true},
  {path: '/driver-portrait.js', source: 'passenger/driver-portrait/index.ts', soon: true},
  {path: '/active-ride.js', source: 'passenger/active-ride/index.ts', soon: true},
  {path: '/support.js', source: 'passenger/support/index.ts', soon: true},
  {path: '/shared/corporate-center-picker.js', source: 'shared/corporate-center-picker/index.ts'},
  {path: '/booking-fee.js', source: 'passenger/booking-fee/index.ts', soon: true},
  {path: '/tariff-details.js', source: 'passenger/tariff-details/index.ts', soon: true},
  {path: '/journey-motion.js', source: 'passenger/journey-motion/index.ts'},
  {path: '/passenger-language.js', source: 'passenger/passenger-language/index.ts'},
  {path: '/passenger-auth.js', source: 'passenger/passenger-auth/index.ts'},
  {path: '/menu-glass.js', source: 'passenger/menu-glass/index.ts'},
  {path: '/app.js', source: 'passenger/app/index.ts'},
];

/** The page's style sheets in the order of their tags; later ones refine earlier ones. */
export const PAGE_STYLES: PageFile[] = [
  {path: '/shared/style.css', source: 'shared/style/style.css'},
  {path: '/shared/mobility-map.css', source: 'shared/mobility-map/mobility-map.css'},
  {path: '/shared/precision-controls.css', source: 'shared/style/precision-controls.css'},
  {path: '/passenger.css', source: 'passenger/app/passenger.css'},
  {path: '/home.css', source: 'passenger/app/home/home.css'},
  {path: '/passenger-account.css', source: 'passenger/app/account/passenger-account.css'},
  {path: '/booking-flow.css', source: 'passenger/app/booking/booking-flow.css'},
  {path: '/welcome.css', source: 'passenger/welcome/welcome.css'},
  {path: '/welcome-photo.css', source: 'passenger/welcome-photo/welcome-photo.css'},
  {path: '/boarding.css', source: 'passenger/boarding/boarding.css', soon: true},
  {path: '/active-ride.css', source: 'passenger/active-ride/active-ride.css', soon: true},
  {path: '/find-vehicle.css', source: 'passenger/find-vehicle/find-vehicle.css', soon: true},
  {path: '/ride-updates.css', source: 'passenger/ride-updates/ride-updates.css', soon: true},
  {path: '/passenger-auth.css', source: 'passenger/passenger-auth/passenger-auth.css'},
  {path: '/journey-motion.css', source: 'passenger/journey-motion/journey-motion.css'},
  {path: '/tariff-details.css', source: 'passenger/tariff-details/tariff-details.css', soon: true},
  {path: '/finish.css', source: 'passenger/app/ride/finish.css'},
];

/** Scripts that a page script fetches when it first needs them; they publish their names like the others. */
export const LATE_SCRIPTS: ServedFile[] = [
  {path: '/vendor/leaflet.js', source: 'node_modules/leaflet/dist/leaflet.js'},
  {path: '/passenger-english.js', source: 'passenger/passenger-english/index.ts'},
  {path: '/dropoff-access.js', source: 'passenger/dropoff-access/index.ts'},
  {path: '/shared/aura.js', source: 'shared/aura/index.ts'},
  {path: '/ride-extras.js', source: 'passenger/ride-extras/index.ts'},
  {path: '/ride-updates-dialog.js', source: 'passenger/ride-updates-dialog/index.ts'},
  {path: '/account-pages.js', source: 'passenger/account-pages/index.ts'},
  {path: '/support-dialogs.js', source: 'passenger/support-dialogs/index.ts'},
];

/** The worker that keeps the page for a start without a network; it fetches its runtime and the offline list itself. */
export const WORKER_SCRIPTS: ServedFile[] = [
  {path: '/sw.js', source: 'passenger/sw/index.ts'},
  {path: '/shared/sw-runtime.js', source: 'shared/sw-runtime/index.ts'},
];

/** A packaged module, as it is, behind a script of ours that runs first. */
export const EXTENDED_MODULES: (ServedFile & {packaged: string})[] = [
  {
    path: '/shared/maps/map-worker.js',
    source: 'shared/maps/map-worker.ts',
    packaged: 'node_modules/maplibre-gl/dist/maplibre-gl-worker.mjs',
  },
];

/** Scripts for the service's other pages; the passenger page loads none of them. */
export const SIBLING_SCRIPTS: ServedFile[] = [
  {path: '/shared/theme.js', source: 'shared/theme/index.ts'},
  {path: '/shared/ta100-protocol.js', source: 'shared/ta100-protocol/index.ts'},
  {path: '/shared/operation-reason-picker.js', source: 'shared/operation-reason-picker/index.ts'},
  {path: '/shared/operational-search.js', source: 'shared/operational-search/index.ts'},
  {path: '/shared/device-presentation.js', source: 'shared/device-presentation/index.ts'},
  {path: '/shared/local-review.js', source: 'shared/local-review/index.ts'},
  {path: '/shared/local-review.css', source: 'shared/local-review/local-review.css'},
  {path: '/active-map.js', source: 'passenger/active-map/index.ts'},
  {path: '/active-map.css', source: 'passenger/active-map/active-map.css'},
];

/** Modules imported by address. Their common code goes into chunks under /shared/maps/chunks/. */
export const MAP_MODULES: ServedFile[] = [
  {path: '/shared/maps/mobility-renderer.js', source: 'shared/maps/mobility-renderer.ts'},
  {path: '/shared/maps/boarding-scene.js', source: 'shared/maps/boarding-scene.ts'},
  {path: '/shared/maps/vehicle-inspection.js', source: 'shared/maps/vehicle-inspection.ts'},
  {path: '/shared/maps/architectural-guide.js', source: 'shared/maps/architectural-guide.ts'},
  {path: '/pickup-street.js', source: 'passenger/pickup-street/index.ts'},
];

/** Modules complete in themselves: what starts sooner from one file, or must not add a request to the page's scenes. */
export const WHOLE_MODULES: ServedFile[] = [
  {path: '/shared/maps/building-mesh-worker.js', source: 'shared/maps/building-mesh-worker.ts'},
  {path: '/shared/maps/building-shadow-worker.js', source: 'shared/maps/building-shadow-worker.ts'},
  {path: '/shared/maps/welcome-scene.js', source: 'shared/maps/welcome-scene.ts'}, // for sign-in pages with a live car
];

/** Files and folders that are served as they are. */
export const STATIC_FILES: ServedFile[] = [
  {path: '/vendor/leaflet.css', source: 'node_modules/leaflet/dist/leaflet.css'},
  {path: '/active-map-worker.js', source: 'node_modules/maplibre-gl/dist/maplibre-gl-worker.mjs'},
  {path: '/shared/maps/maplibre-gl.css', source: 'node_modules/maplibre-gl/dist/maplibre-gl.css'},
  ...['latin', 'cyrillic', 'cyrillic-ext'].map(subset => ({
    path: `/shared/fonts/manrope-${subset}-wght-normal.woff2`,
    source: `node_modules/@fontsource-variable/manrope/files/manrope-${subset}-wght-normal.woff2`,
  })),
  {path: '/shared/fonts', source: 'shared/fonts'},
  {path: '/shared/maps', source: 'shared/maps/data'},
  {path: '/shared', source: 'shared/pictures'},
  {path: '/models', source: 'passenger/models'},
  {path: '/environments', source: 'passenger/environments'},
  {path: '/media', source: 'passenger/media'},
  {path: '/brand', source: 'passenger/brand'},
  {path: '/icons', source: 'passenger/icons'},
  {path: '/shared/local-review.html', source: 'shared/local-review/local-review.html'},
  {path: '/icon.svg', source: 'passenger/icon.svg'},
  {path: '/google-g.png', source: 'passenger/google-g.png'},
];

/**
 * Small sources without any state that several scripts carry a copy of. Everything else exists once on the page: types
 * may be imported across scripts, and the rest is read from the page scope.
 */
export const IN_SEVERAL_OUTPUTS: ReadonlySet<string> = new Set([
  'passenger/active/appearance/daylight-weight.ts',
  'node_modules/three/examples/jsm/environments/RoomEnvironment.js',
  'passenger/active/map-scene/gpu.ts',
  'passenger/active/map-scene/page-signals.ts',
  'passenger/active/style/style-expressions.ts',
  'passenger/active/vehicle/vehicle-environment.ts',
  'passenger/page/bare-pin.ts',
  'passenger/page/library.ts',
  'passenger/page/neighbours.ts',
  'passenger/page/ride-record.ts',
  'passenger/booking-fee/booking-fee.ts',
  'passenger/hero-lighting/studio-rig.ts',
  'passenger/hero-road/pixel-ratio.ts',
  'passenger/hero-shadows/soft-edges.ts',
  'passenger/hero-theme/hero-theme.ts',
  'shared/clamp.ts',
  'shared/clock-text.ts',
  'shared/connection.ts',
  'shared/distance-text.ts',
  'shared/ground.ts',
  'shared/import-module.ts',
  'shared/in-time.ts',
  'shared/late-script.ts',
  'shared/lib/flat-map-widget.ts',
  'shared/lib/formats.ts',
  'shared/lib/page.ts',
  'shared/lib/release.ts',
  'shared/lib/ui-motion/durations.ts',
  'shared/mobility-map/map-notice.ts',
  'shared/native-ride-updates/request-uuid.ts',
  'shared/page-scope.ts',
  'shared/service-clock.ts',
  'shared/shown-text.ts',
  'shared/steady-clock.ts',
  'shared/weak-line.ts',
  'shared/when-needed.ts',
]);
