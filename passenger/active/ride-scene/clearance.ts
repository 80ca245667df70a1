import {validPosition} from '../../../shared/ground.ts';
import {mobilityZoomPitchLimit} from '../camera/camera.ts';
import {type ClearView, type Mark, movedPicture, openedFrame, wayIntoView} from '../camera/clear-view.ts';
import {metreScale, type PitchLimit} from '../camera/ground-fit.ts';
import type {CameraFrame, LatLng, ScreenPoint} from '../types.ts';
import type {Scene} from './scene.ts';

// px
const TOUCH = 48;
const TOOLS = 2 * TOUCH;
const AIR = 4;
const HEADER_AIR = 10; // between the header and the part of the map that counts as clear
const NOTE = 56; // below the header, where it says that the car's place is an old one
const SIDE = 16;
const FLAG = {top: 54, bottom: 4, left: 17, right: 17};
const CAR = {metres: 2.6, least: 12, most: 36}; // from its middle to its end

const PACE = 4.5; // 1/s; how quickly the picture moves aside
const LONGEST = 0.5; // s that one frame makes up for

/** Keeps the car and the place it comes to from lying under the map's buttons. */
export class Clearance {
  readonly #scene: Scene;
  #aside: ScreenPoint = {x: 0, y: 0};
  #last = Number.POSITIVE_INFINITY;
  settled = true;

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  /** px below the header that a note takes. */
  get note(): number {
    return this.#scene.route.presentationStale ? NOTE : 0;
  }

  /** The most that the map tilts at a zoom. */
  get pitchLimit(): PitchLimit {
    const {rendering} = this.#scene;
    const cityOverview = rendering.cityOverview();
    if (!rendering.nativeSpatialEnabled()) return () => Number.POSITIVE_INFINITY;
    return zoom => mobilityZoomPitchLimit(zoom, cityOverview);
  }

  /** What lies over the map. The lower buttons keep to the panel's edge, wherever that is. */
  view(): ClearView | null {
    const {camera, car, options} = this.#scene;
    const {width, height} = car.size;
    const insets = camera.cameraPadding;
    if (!insets || !(width > 0 && height > 0)) return null;
    const header = insets.top - HEADER_AIR + this.note;
    const gap = this.note > 0 ? null : (options.headerGap?.() ?? null);
    const left = insets.left - SIDE;
    const bottom = height - insets.bottom;
    const tools = bottom - TOUCH - AIR;
    return {
      width,
      height,
      bounds: {left: left + AIR, top: (gap?.top ?? header) + AIR, right: width - AIR, bottom},
      covers: [
        ...(gap
          ? [
              {left, top: 0, right: gap.left + AIR, bottom: header},
              {left: gap.right - AIR, top: 0, right: width, bottom: header},
            ]
          : []),
        {left, top: tools, right: insets.left + TOOLS + AIR, bottom: height},
        {left: width - insets.right - TOUCH - AIR, top: tools, right: width, bottom: height},
      ],
      pitchLimit: this.pitchLimit,
    };
  }

  /**
   * The car as it is drawn at a zoom, and the flag where it belongs into the view. A car that is enlarged from afar stays
   * within the least reach: what the map shows at the moment has no say in what it should show.
   */
  marks(place: LatLng, zoom: number, withFlag: boolean): Mark[] {
    const {content, car} = this.#scene;
    const length = CAR.metres * car.passengerVehicleScale() * metreScale(zoom, place.lat);
    const reach = Math.min(CAR.most, Math.max(CAR.least, length));
    const marks = [{place, reach: {top: reach, bottom: reach, left: reach, right: reach}}];
    if (withFlag && validPosition(content.target)) marks.push({place: content.target, reach: FLAG});
    return marks;
  }

  /** The frame as the map can show it, opened as far as car and flag need, and the way that its picture has to move. */
  resolve(frame: CameraFrame, car: LatLng, withFlag: boolean): {frame: CameraFrame; aside: ScreenPoint} {
    const view = this.view();
    const marks = this.marks(car, frame.zoom, withFlag);
    const way = view && (wayIntoView(frame, marks, view) ?? wayIntoView(frame, marks.slice(0, 1), view));
    const {x, y, out} = way ?? {x: 0, y: 0, out: 0};
    return {frame: openedFrame(frame, out, this.pitchLimit), aside: {x, y}};
  }

  /** Somebody else leads the camera to the moved picture. */
  take(aside: ScreenPoint): void {
    this.#aside = aside;
    this.#last = Number.POSITIVE_INFINITY;
    this.settled = true;
  }

  /** The picture on its way there. */
  follow(frame: CameraFrame, aside: ScreenPoint, now: number): CameraFrame {
    const seconds = this.#last <= now && !this.settled ? Math.min(LONGEST, (now - this.#last) / 1000) : 1 / 60;
    this.#last = now;
    const share = 1 - Math.exp(-PACE * seconds);
    const {x, y} = this.#aside;
    const next = {x: x + (aside.x - x) * share, y: y + (aside.y - y) * share};
    this.settled = Math.hypot(aside.x - next.x, aside.y - next.y) < 0.3;
    this.#aside = this.settled ? aside : next;
    return movedPicture(frame, this.#aside);
  }
}
