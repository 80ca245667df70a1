/*
 * Defines the mutable draft of a map style and the small operations that compose it. Layers are
 * addressed by id, and their array order is the drawing order, from bottom to top. Each insertion
 * or move goes through the same lookup, so an unknown id throws.
 */
import type {LightSpecification, SourceSpecification, TransitionSpecification} from 'maplibre-gl';
import type {Expression, StyleValue} from './style-expressions.ts';

/** A layer while the style is being composed: the renderer's own types forbid most of what composing does. */
export interface DraftLayer {
  id: string;
  type: 'background' | 'fill' | 'line' | 'circle' | 'symbol' | 'fill-extrusion';
  source?: string;
  'source-layer'?: string;
  minzoom?: number;
  maxzoom?: number;
  filter?: Expression;
  layout?: Record<string, StyleValue>;
  paint?: Record<string, StyleValue>;
  metadata?: Record<string, unknown>;
}

export interface StyleDraft {
  version: 8;
  name: string;
  glyphs?: string;
  'font-faces'?: Record<string, unknown>;
  transition?: TransitionSpecification;
  light: LightSpecification;
  sources: Record<string, SourceSpecification>;
  layers: DraftLayer[];
}

export function findLayer(style: StyleDraft, id: string): DraftLayer {
  const layer = style.layers.find(candidate => candidate.id === id);
  // Without this, `indexOf` would give -1 and a splice would quietly put layers in the wrong
  // place.
  if (!layer) throw new Error(`The style has no layer ${id}`);
  return layer;
}

export function insertBefore(style: StyleDraft, id: string, ...layers: DraftLayer[]): void {
  style.layers.splice(style.layers.indexOf(findLayer(style, id)), 0, ...layers);
}

export function insertAfter(style: StyleDraft, id: string, ...layers: DraftLayer[]): void {
  style.layers.splice(style.layers.indexOf(findLayer(style, id)) + 1, 0, ...layers);
}

/** Takes a layer to directly below another. */
export function moveBefore(style: StyleDraft, id: string, before: string): void {
  const layer = findLayer(style, id);
  // The layer is removed first, and the target's index is looked up afterwards, when it may have
  // shifted.
  style.layers.splice(style.layers.indexOf(layer), 1);
  insertBefore(style, before, layer);
}

/** Replaces the named paint properties and keeps the others. */
export function paint(layer: DraftLayer, properties: Readonly<Record<string, StyleValue>>): void {
  // A new object is assigned instead of changing the old one, so layers copied by a shallow spread
  // don't affect each other.
  layer.paint = {...layer.paint, ...properties};
}

export function lay(layer: DraftLayer, properties: Readonly<Record<string, StyleValue>>): void {
  layer.layout = {...layer.layout, ...properties};
}
