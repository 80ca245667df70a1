import {type FleetModel, recognise, type Vehicle} from './recognition.ts';

/** The files of one car. */
interface ModelAssets {
  /** The detailed car on the ride map and in the finder. */
  readonly map: string;
  /** The car of the boarding stage, with a rear door that opens and wheels that turn. */
  readonly boarding: string;
  readonly preview: string;
  readonly previewMeta: string;
  readonly diagram: string;
  readonly diagramMeta: string;
  readonly outline: string;
}

interface ModelEntry {
  readonly key: string;
  readonly model: string;
  readonly make: string;
  readonly label: string;
  readonly assets: ModelAssets;
}

export interface PresentationModel {
  readonly key: string;
  readonly make: string;
  readonly label: string;
  readonly assets: ModelAssets;
  /** The car's own entry, one borrowed from its make, or the fleet's most frequent car. */
  readonly match: 'model' | 'make' | 'default';
  readonly exact: boolean;
  readonly recognized: FleetModel | null;
}

interface ModelRegistry {
  resolve(vehicle: Vehicle | string): PresentationModel;
  readonly models: readonly ModelEntry[];
}

export function modelAssets(key: string): ModelAssets {
  const stem = `/models/passenger-${key}`;
  return Object.freeze({
    map: `${stem}.glb`,
    boarding: `${stem}-boarding.glb`,
    preview: `${stem}-preview.png`,
    previewMeta: `${stem}-preview.json`,
    diagram: `${stem}-diagram.png`,
    diagramMeta: `${stem}-diagram.json`,
    outline: `${stem}-outline.svg`,
  });
}

/** The first entry stands for every car that is not recognised. */
export const MODELS: readonly ModelEntry[] = Object.freeze([
  Object.freeze({
    key: 'hyundai-ioniq',
    model: 'ioniq',
    make: 'hyundai',
    label: 'Ioniq',
    assets: Object.freeze({
      map: '/models/passenger-hyundai-ioniq.glb',
      boarding: '/models/passenger-hyundai-boarding.glb',
      preview: '/models/passenger-hyundai-preview.png',
      previewMeta: '/models/passenger-hyundai-preview.json',
      diagram: '/models/find-vehicle-ioniq-diagram.png',
      diagramMeta: '/models/find-vehicle-ioniq-diagram.json',
      outline: '/models/ioniq-guide-outline.svg',
    }),
  }),
  Object.freeze({
    key: 'toyota-corolla',
    model: 'corolla',
    make: 'toyota',
    label: 'Corolla',
    assets: modelAssets('toyota-corolla'),
  }),
]);

/** Picks the car to draw for what an operator typed. The same resolution is always the identical object. */
export function createModelRegistry(entries: readonly ModelEntry[] = MODELS): ModelRegistry {
  const models = Object.freeze(entries.filter(entry => typeof entry?.key === 'string' && entry.key && entry.assets));
  const [usual] = models;
  if (!usual) throw new TypeError('A model registry needs at least one entry with assets.');
  const answers = new Map<string, PresentationModel>();

  function answer(
    {key, make, label, assets}: ModelEntry,
    match: PresentationModel['match'],
    recognized: FleetModel | null,
  ) {
    const name = `${key} ${match} ${recognized}`;
    const known = answers.get(name);
    if (known) return known;
    const model = Object.freeze({key, make, label, assets, match, exact: match === 'model', recognized});
    answers.set(name, model);
    return model;
  }

  const resolve = (vehicle: Vehicle | string): PresentationModel => {
    const {make, model} = recognise(vehicle);
    const own = model && models.find(entry => entry.model === model);
    if (own) return answer(own, 'model', model);
    const related = make && models.find(entry => entry.make === make);
    if (related) return answer(related, 'make', model);
    return answer(usual, 'default', model);
  };

  return Object.freeze({resolve, models});
}
