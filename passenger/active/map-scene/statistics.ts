/**
 * Turns measurement records of the map's parts into text and leaves them as data attributes on a
 * container element. A table pairs an attribute with a record field and the rule that makes a
 * string of its value; write goes through such a table row by row. The methods of statistics hand
 * their record to write and add by hand what needs a guard or more than one field. Nothing is kept
 * here between calls: the element's dataset is the only state, and canopy reads it back before it
 * writes zeros.
 */
type Stats = Record<string, unknown>;
type Rule = (value: unknown) => string;

/**
 * Missing, null and NaN all read '0'. Numbers are not rounded: 2.5 stays '2.5'.
 */
const count: Rule = value => String(value || 0);
/**
 * A value that was not measured gives an empty string, so it can't be mistaken for a measured
 * zero: with one digit 0 becomes '0.0', undefined and NaN become ''.
 */
const fixed =
  (digits: number): Rule =>
  value =>
    typeof value === 'number' && Number.isFinite(value) ? value.toFixed(digits) : '';
const fixed1 = fixed(1);
const flag: Rule = value => String(Boolean(value));
/**
 * Only null and undefined take the fallback; 0, false and '' are written as they are.
 */
const or =
  (fallback: string): Rule =>
  value =>
    String(value ?? fallback);

/** Attribute of the container, field of the record, how it is written. */
type Table = readonly (readonly [attribute: string, field: string, rule: Rule])[];

const COAT: Table = [
  ['surfaceMaterialState', 'state', or('ready')],
  ['surfaceMaterialFeatures', 'features', count],
  ['surfaceMaterialRoads', 'roads', count],
  ['surfaceMaterialAreas', 'areas', count],
  ['surfaceMaterialDrawCalls', 'drawCalls', count],
  ['surfaceRadiusM', 'radius', fixed1],
  ['surfaceSelectionMs', 'selectionMs', fixed1],
  ['surfacePreparationMs', 'preparationMs', fixed1],
  ['surfaceMeshBuildMs', 'meshBuildMs', fixed1],
  ['surfaceMeshCacheHits', 'cacheHits', count],
  ['surfaceMeshCacheMisses', 'cacheMisses', count],
];

/**
 * Rows with plain String have no fallback: a record without parts would show the text 'undefined'.
 * The two names in a row often differ, as in materialMeshBuildMs, which reads buildMs.
 */
const BUILDINGS: Table = [
  ['materialBuildingParts', 'parts', String],
  ['materialBuildingTriangles', 'triangles', String],
  ['materialBuildingDrawCalls', 'drawCalls', String],
  ['materialBuildingNativeFeatures', 'nativeFeatures', or('0')],
  ['materialBuildingVolumeQuery', 'volumeQuery', flag],
  ['materialMeshWorker', 'worker', flag],
  ['materialRoofShoulderTriangles', 'roofShoulderTriangles', count],
  ['materialRoofContactTriangles', 'roofContactTriangles', count],
  ['materialRoofKeyShadowTriangles', 'roofKeyShadowTriangles', count],
  ['materialBuildingLod', 'lod', or('street')],
  ['materialSelectionMs', 'selectionMs', fixed1],
  ['materialSourceBuildMs', 'sourceBuildMs', fixed1],
  ['materialMeshBuildMs', 'buildMs', fixed1],
  ['materialMeshFallbackSlices', 'fallbackSlices', count],
  ['materialMeshFallbackMaxSliceMs', 'fallbackMaxSliceMs', fixed(2)],
  ['materialMeshCacheHits', 'cacheHits', count],
  ['materialMeshCacheMisses', 'cacheMisses', count],
];

const SHADOWS: Table = [
  ['shadowMaterialState', 'state', String],
  ['shadowSourceReconciliations', 'shadowSourceReconciliations', count],
  ['shadowOwnershipLosses', 'shadowOwnershipLosses', count],
  ['shadowReadyTransitions', 'shadowReadyTransitions', count],
  ['shadowMaterialDrawCalls', 'drawCalls', count],
  ['shadowMaterialTriangles', 'triangles', count],
  ['shadowMaskWidth', 'maskWidth', count],
  ['shadowMaskHeight', 'maskHeight', count],
  ['shadowSelectionMs', 'shadowSelectionMs', fixed1],
  ['shadowSourceBuildMs', 'shadowSourceBuildMs', fixed1],
  ['shadowMeshBuildMs', 'shadowBuildMs', fixed1],
  ['shadowWorkerBuildMs', 'shadowWorkerBuildMs', fixed1],
  ['shadowProjectionCacheHits', 'projectionCacheHits', count],
  ['shadowProjectionCacheMisses', 'projectionCacheMisses', count],
  ['shadowPreparation', 'shadowPreparation', or('')],
  ['shadowJobBusy', 'shadowJobBusy', flag],
  ['shadowJobQueued', 'shadowJobQueued', flag],
  ['shadowMeshCacheBytes', 'shadowMeshCacheBytes', count],
  ['shadowMeshCacheHits', 'shadowMeshCacheHits', count],
  ['shadowMeshCacheMisses', 'shadowMeshCacheMisses', count],
];

/**
 * Every row is written on every call, so a field that is absent this time replaces the earlier
 * value with its rule's answer for undefined. The browser spells the names with dashes:
 * surfaceRadiusM appears as data-surface-radius-m.
 */
function write({dataset}: HTMLElement, stats: Stats, table: Table): void {
  for (const [attribute, field, rule] of table) dataset[attribute] = rule(stats[field]);
}

/** Development measurements of each part, as attributes of the map's container. */
export const statistics = {
  surfaceCoat(element: HTMLElement, stats: Stats): void {
    write(element, stats, COAT);
    const box = stats['coverage'] as {west: number; east: number; south: number; north: number} | undefined;
    element.dataset['surfaceGroundWidthM'] = box ? (box.east - box.west).toFixed(1) : '';
    // South minus north, since this box counts southwards: north -50 and south 70 give '120.0'.
    // Without a box both sizes are emptied, so no old extent lingers.
    element.dataset['surfaceGroundHeightM'] = box ? (box.south - box.north).toFixed(1) : '';
  },

  buildings(element: HTMLElement, stats: Stats): void {
    write(element, stats, BUILDINGS);
    element.dataset['materialBuildingSelectedParts'] = String(stats['selectedParts'] ?? stats['parts']);
  },

  shadows(element: HTMLElement, stats: Stats): void {
    write(element, stats, SHADOWS);
  },

  bridges(element: HTMLElement, stats: Stats): void {
    const {dataset} = element;
    dataset['bridgeState'] = String(stats['state'] ?? 'ready');
    // A record that tells only the state leaves the earlier numbers standing. A count of 0 is a
    // number like any other and is written.
    if (stats['count'] !== undefined) {
      write(element, stats, [
        ['bridgeDecks', 'count', String],
        ['bridgeDrawCalls', 'drawCalls', count],
        ['bridgeTriangles', 'triangles', count],
      ]);
    }
    if (stats['sourceBridges'] !== undefined) {
      write(element, stats, [
        ['bridgeSourceFeatures', 'sourceBridges', String],
        ['tunnelSourceFeatures', 'sourceTunnels', count],
      ]);
    }
  },

  canopy(element: HTMLElement, stats: Stats): void {
    const {dataset} = element;
    dataset['canopyState'] = String(stats['state'] ?? 'ready');
    // Zeros must not wipe out real counts. A record with only sourceFeatures fills in '0' while
    // canopyPatches was never written, but after a record with canopyParts 5 it leaves the '5'
    // alone. A count of exactly 0 says there is nothing to draw, and without canopyParts it resets
    // the patches to '0'.
    const counted = stats['canopyParts'] !== undefined || stats['count'] === 0;
    if (counted || (stats['sourceFeatures'] !== undefined && dataset['canopyPatches'] === undefined)) {
      write(element, stats, [
        ['canopyPatches', 'canopyParts', count],
        ['canopyDrawCalls', 'canopyDrawCalls', count],
        ['canopyTriangles', 'canopyTriangles', count],
        ['canopyOmitted', 'canopyOmitted', count],
      ]);
    }
    if (stats['sourceFeatures'] !== undefined) dataset['canopySourceFeatures'] = String(stats['sourceFeatures']);
  },

  environment(element: HTMLElement, stats: Stats): void {
    const {dataset} = element;
    dataset['environmentState'] = String(stats['state'] ?? 'ready');
    if (stats['count'] !== undefined) {
      write(element, stats, [
        ['environmentObjects', 'count', String],
        ['environmentDrawCalls', 'drawCalls', count],
      ]);
    }
    if (stats['sourceFeatures'] !== undefined) dataset['environmentSourceFeatures'] = String(stats['sourceFeatures']);
  },
};
