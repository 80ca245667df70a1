import type {VehicleRecord} from '../records.ts';

export type Vehicle = Partial<VehicleRecord> | null | undefined;

/** Operators type makes and models in either script; both fold to the same Latin text. */
const LATIN: Record<string, string> = {
  ...{а: 'a', б: 'b', в: 'v', г: 'g', д: 'd', е: 'e', ж: 'zh', з: 'z', и: 'i', й: 'i', к: 'k', л: 'l', м: 'm'},
  ...{н: 'n', о: 'o', п: 'p', р: 'r', с: 's', т: 't', у: 'u', ф: 'f', х: 'h', ц: 'ts', ч: 'ch', ш: 'sh', щ: 'sht'},
  ...{ъ: 'a', ь: '', ю: 'yu', я: 'ya', ё: 'e', э: 'e', ы: 'i', і: 'i', ї: 'i', є: 'e', ґ: 'g'},
};

export type FleetModel = 'ioniq' | 'corolla' | 'auris' | 'prius';

/** In the order of testing. An Ioniq 5 or 6 is a different car. */
const FLEET_MODELS: {model: FleetModel; make: string; typed: RegExp}[] = [
  {model: 'ioniq', make: 'hyundai', typed: /(?:ioni|aoni)(?![a-z]* ?[5-9]\b)/},
  {model: 'corolla', make: 'toyota', typed: /[ck]orol/},
  {model: 'auris', make: 'toyota', typed: /a[uv]ris/},
  {model: 'prius', make: 'toyota', typed: /prij?us/},
];

const MAKES = [
  {make: 'hyundai', word: /h[iy]?u?[iy]?n?da[iy]/, models: /elantra|tucson|kona|staria|\bi[1-4]0\b/},
  {make: 'toyota', word: /to[iy]?ota/, models: /yaris|camry|rav ?4|c ?hr/},
];

export const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** Make and model as lower-case Latin words, or an empty text. */
export function vehicleText(vehicle: Vehicle | string): string {
  const typed =
    typeof vehicle === 'string'
      ? vehicle
      : [vehicle?.make, vehicle?.model].filter(part => typeof part === 'string').join(' ');
  return typed
    .normalize('NFKC')
    .toLowerCase()
    .replace(/\p{L}/gu, letter => LATIN[letter] ?? letter)
    .replace(/[^a-z0-9]+/g, ' ')
    .trim();
}

/** What the text says of the car: its make, and the fleet's model unless a written make contradicts it. */
export function recognise(vehicle: Vehicle | string): {make: string | null; model: FleetModel | null} {
  const text = vehicleText(vehicle);
  const written = MAKES.find(({word}) => word.test(text))?.make;
  const typed = FLEET_MODELS.find(model => model.typed.test(text));
  const fleet = written && typed?.make !== written ? undefined : typed;
  const make = written ?? fleet?.make ?? MAKES.find(({models}) => models.test(text))?.make;
  return {make: make ?? null, model: fleet?.model ?? null};
}
