import {page} from '../page-scope.ts';
import {createModelRegistry, MODELS, modelAssets, type PresentationModel} from './model-registry.ts';
import {textOf, type Vehicle, vehicleText} from './recognition.ts';

const LIVERY = /^(?:green|зелен[аои]?)(?:(?: ?[-/] ?| и | and )(?:white|бял[ао]?))?$/;
const COMPANY_IONIQ = /^(?:(?:hyundai|hyndai|хюндай) )?(?:ioniq|айоник|aionik)(?: (?:hybrid|хибрид))?$/;
const NO_MODEL = /^(?:null|undefined)(?:\s+(?:null|undefined))*$/i;

const normalised = (text: string) => text.normalize('NFKC').trim().replace(/\s+/g, ' ').toLowerCase();

/** An unrecorded colour counts as the company's; an explicit other one never does. */
function inLivery(colour: unknown): boolean {
  if (colour == null) return true;
  if (typeof colour !== 'string') return false;
  const text = normalised(colour);
  return text === '' || LIVERY.test(text);
}

/** Decides how an assigned car is shown. It only presents: the vehicle's record stays as the operators wrote it. */
export function createVehiclePresentation() {
  const fleet = createModelRegistry(MODELS);
  const ioniq = fleet.resolve('Hyundai Ioniq');

  const describedVehicleModel = (vehicle: Vehicle): PresentationModel | null =>
    vehicleText(vehicle) ? fleet.resolve(vehicle) : null;

  const isCompanyIoniq = (vehicle: Vehicle): boolean =>
    COMPANY_IONIQ.test(normalised(textOf(vehicle?.model))) && inLivery(vehicle?.color);

  /** The company's detailed car, when it may stand for this one. */
  function companyVehicleModel(vehicle: Vehicle): PresentationModel | null {
    const model = describedVehicleModel(vehicle);
    if (!model) return null;
    if (model.key === ioniq.key) return isCompanyIoniq(vehicle) ? ioniq : null;
    return model.recognized && model.match !== 'default' && inLivery(vehicle?.color) ? model : null;
  }

  function modelLabel(vehicle: Vehicle): string {
    const label = textOf(vehicle?.model).trim();
    return NO_MODEL.test(label) ? '' : label;
  }

  function vehicleImageAlt(vehicle: Vehicle): string {
    const model = describedVehicleModel(vehicle);
    return model?.exact && inLivery(vehicle?.color) ? `Острелно такси ${model.label}` : 'Илюстрация на автомобил';
  }

  /** Shows the car in the picture, or hides a picture that has no car to show. */
  function paintVehicleImage(
    picture: HTMLImageElement | null | undefined,
    vehicle: Vehicle,
    {describe = true} = {},
  ): PresentationModel | null {
    const model = describedVehicleModel(vehicle);
    if (!picture) return model;
    picture.hidden = !model;
    if (!model) return null;

    // Out of reach, it is no broken frame, and the next painting asks for it again.
    picture.onerror = () => {
      picture.hidden = true;
      picture.removeAttribute('src');
    };
    const {preview} = model.assets;
    const [shown = ''] = picture.src.split('?');
    if (!shown.endsWith(preview)) picture.src = page.ostrelAssetUrl?.(preview) ?? preview;
    if (describe) picture.alt = vehicleImageAlt(vehicle);
    return model;
  }

  return Object.freeze({
    MODELS,
    modelAssets,
    createModelRegistry,
    vehicleText,
    vehicleModel: fleet.resolve,
    describedVehicleModel,
    companyVehicleModel,
    isCompanyIoniq,
    modelLabel,
    vehicleImageAlt,
    paintVehicleImage,
  });
}

declare global {
  interface PageNames {
    VehiclePresentation: ReturnType<typeof createVehiclePresentation>;
  }
}
