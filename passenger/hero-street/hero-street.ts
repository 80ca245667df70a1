import {CanvasTexture, RepeatWrapping, SRGBColorSpace} from 'three';
import {makeHeroStudioRig} from '../hero-lighting/hero-lighting.ts';
import {ASPHALT, HEADLIGHT_WASH, type RoadPicture} from './road-pictures.ts';

/** How long the road of a scene is and how much of it one asphalt picture covers, metres. */
const ROAD_LENGTH = 120;
const TILE_LENGTH = 9;

/** The road with its markings, for a plane 7.5 m wide and 120 m long. */
export function makeAsphalt(document: Document): CanvasTexture {
  const texture = painted(document, ASPHALT);
  texture.wrapT = RepeatWrapping;
  texture.repeat.set(1, ROAD_LENGTH / TILE_LENGTH);
  return texture;
}

/** The light that both dipped headlamps throw on the road, for a plane 7 m wide and 12 m long. */
export const makeHeadlightWash = (document: Document): CanvasTexture => painted(document, HEADLIGHT_WASH);

/** What the car's paint reflects, to be baked once. */
export const makeVehicleEnvironment = () => makeHeroStudioRig();

function painted(document: Document, {width, height, paint}: RoadPicture): CanvasTexture {
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext('2d');
  if (context) {
    const image = context.createImageData(width, height);
    paint(image.data);
    context.putImageData(image, 0, 0);
  }
  const texture = new CanvasTexture(canvas);
  texture.colorSpace = SRGBColorSpace;
  return texture;
}
