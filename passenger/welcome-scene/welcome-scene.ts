// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import {type Group, MathUtils, PerspectiveCamera, Scene, Vector3, WebGLRenderer} from 'three';
import {GLTFLoader} from 'three/examples/jsm/loaders/GLTFLoader.js';
import {disposeObject} from '../active/vehicle/dispose-object.ts';
import {bakeStudio} from '../active/vehicle/vehicle-environment.ts';
import {disposeSurface, type Surface} from '../boarding-scene/studio.ts';
import {compileWith} from '../boarding-scene/warming.ts';
import {loadHeroLighting, replaceHeroEnvironment} from '../hero-lighting/hero-lighting.ts';
import {heroPresentationPixelRatio} from '../hero-road/hero-road.ts';
import {createHeroTheme} from '../hero-theme/hero-theme.ts';
import {centreCar, directionOf, fieldOfView, fitDistance, placeCamera} from './portrait-fit.ts';
import {placeCar, type WelcomeCar} from './welcome-car.ts';
import {WELCOME_OPENING_DURATION, welcomeOpening} from './welcome-opening.ts';
import {createWelcomePhase, type ViewName} from './welcome-phase.ts';
import {buildStreet, type WelcomeStreet} from './welcome-street.ts';

export {makeAsphalt, makeHeadlightWash, makeVehicleEnvironment} from '../hero-street/hero-street.ts';

const MODEL = '/models/passenger-hyundai-boarding.glb';
const REFLECTIONS = 128; // pixels a side
/**
 * The limit counts from startScene, not from the car's arrival.
 */
const STREET_LIGHT_WITHIN = 2500; // ms; later, the studio's light stays
const LONGEST_STEP = 100; // ms, so that a page that stood still goes on without a jump
const FIRST_DISTANCE = 7.6; // metres, until there is a car to fit
/**
 * The roll ends at 2700 ms, so the door moves only once the car stands, and is done at 3200 with
 * the opening.
 */
const DOOR_OPENS = {from: 2700, over: 500}; // ms of the opening

export interface WelcomeScene {
  setTheme(name: string): boolean;
  /** A scene that stands still shows what changes, but does not move. */
  setRunning(running: boolean): void;
  /**
   * False for an unknown name, for the view already set, and after the scene is gone.
   */
  setPhase(name: string): boolean;
  /** Plays the opening once more. A scene that could not be built has none. */
  replay?(): boolean;
  destroy(): void;
}

interface WelcomeSceneOptions {
  theme?: string;
  /** The first picture with the car stands. */
  onReady?(): void;
  /** The scene has taken itself away. */
  onFailure?(): void;
  onViewChange?(view: {phase: ViewName}): void;
}

/** The fleet's car rolls in along a street at night, and is then shown from where the host wants it. */
export function mountWelcomeScene(container: HTMLElement, options: WelcomeSceneOptions = {}): WelcomeScene {
  // Kept outside the try, so that the catch can still dispose of the renderer when startScene
  // throws halfway.
  let surface: Surface | null = null;
  try {
    surface = openSurface(container);
    return startScene(container, surface, options);
  } catch {
    if (surface) disposeSurface(surface);
    options.onFailure?.();
    // The host gets a handle that does nothing, so it need not tell a failed scene apart before
    // calling it.
    return {setTheme: () => false, setRunning() {}, setPhase: () => false, destroy() {}};
  }
}

function openSurface(container: HTMLElement): Surface {
  const renderer = new WebGLRenderer({alpha: true, antialias: true, powerPreference: 'low-power'});
  renderer.setPixelRatio(Math.min(globalThis.devicePixelRatio || 1, 1.5));
  renderer.domElement.setAttribute('aria-hidden', 'true');
  container.append(renderer.domElement);
  const camera = new PerspectiveCamera(34, 1, 0.1, 70);
  return {renderer, scene: new Scene(), camera, environment: null, shadows: null, releases: []};
}

/**
 * Environment and shadows are put on the surface as soon as they exist, because the catch in
 * mountWelcomeScene has nothing but the surface to clean up with. The car and the street's light
 * come later, and both may arrive after destroy.
 */
function startScene(container: HTMLElement, surface: Surface, options: WelcomeSceneOptions): WelcomeScene {
  const {renderer, scene, camera} = surface;
  const page = container.ownerDocument;
  const environment = bakeStudio(renderer, REFLECTIONS);
  surface.environment = environment;
  scene.environment = environment.texture;
  const street: WelcomeStreet = buildStreet(scene, renderer, camera, environment.texture);
  surface.shadows = street.shadows;

  const theme = createHeroTheme(options.theme);
  const phase = createWelcomePhase();
  let car: WelcomeCar | null = null;
  let entrance = 0; // ms of the opening that have been played
  let running = false;
  let released = false;
  let ready = false;
  /** Whether every program is compiled for the car; until then the last picture stays. */
  let prepared: 'no' | 'soon' | 'yes' = 'no';
  /** A frame must be drawn, because something has changed. */
  let owed = true;
  // 0 means that no frame is booked; request relies on this to book one at a time.
  let frame = 0;
  // Null makes the next tick a step of 0 ms, so that time spent at rest is not played.
  let last: number | null = null;
  let distance = FIRST_DISTANCE;
  let fitted = false;

  const lookAt = new Vector3();
  const direction = new Vector3();
  // Before the first picture, or while halted, a change is shown at once instead of being played.
  const settled = () => !ready || !running;

  function draw(): void {
    const daylight = theme.state().weight;
    const {pose} = phase.state();
    const opening = welcomeOpening(entrance);
    // The view sets how far the door may open and the opening sets when: in the cabin view, with
    // door 1, 2950 ms gives 250 / 500, so half open.
    const door = pose.door * MathUtils.clamp((entrance - DOOR_OPENS.from) / DOOR_OPENS.over, 0, 1);
    car?.paint(opening, pose.beam * opening.beam, door, daylight);
    street.paint({daylight, pose, opening, door});

    directionOf(pose, direction);
    // Copied, because lookZ is added below and car.centre must stay as measured.
    if (car) lookAt.copy(car.centre);
    else lookAt.set(0, 0.65, 0);
    lookAt.z += pose.lookZ;
    // Drops the last frame's shift, so that fitting and placing start from the plain camera.
    camera.clearViewOffset();
    if (car && !fitted) {
      // Fitted to the corners at the resting place and kept until something clears `fitted`. The
      // dolly is multiplied in afterwards, so the opening needs no new fit for each frame.
      distance = fitDistance(camera, car.corners, lookAt, direction, pose);
      fitted = true;
    }
    placeCamera(camera, lookAt, direction, distance * opening.dolly);
    if (car) {
      const window = {width: container.clientWidth, height: container.clientHeight};
      centreCar(camera, car.corners, opening.travel, pose.biasY, window);
    }
    renderer.render(scene, camera);
    // Cleared before the callbacks, so that a change the host makes inside them still gets its own
    // frame.
    owed = false;
    if (!car || ready) return;
    ready = true;
    options.onReady?.();
    options.onViewChange?.({phase: phase.state().name});
  }

  function tick(time: number): void {
    // Cleared first, so that request can book the next frame from within this one.
    frame = 0;
    if (released || page.hidden) return;
    if (car && prepared !== 'yes') {
      void prepare(); // the page was hidden when the car came
      return;
    }
    // A gap of 5000 ms between two frames moves the scene on by 100 ms only.
    const delta = last === null ? 0 : Math.min(LONGEST_STEP, time - last);
    last = time;
    if (running) advance(delta);
    if (owed) draw();
    // The loop runs only while something moves. At rest it ends, and invalidate starts it again.
    const moves = entrance < WELCOME_OPENING_DURATION || phase.state().transitioning || theme.state().transitioning;
    if (running && car && moves) request();
    else last = null;
  }

  // The theme can change without a car, but view and opening wait for it, so a slow download costs
  // none of the entrance.
  function advance(delta: number): void {
    if (theme.state().transitioning) {
      theme.step(delta);
      owed = true;
    }
    if (!car) return;
    if (phase.state().transitioning) {
      phase.step(delta);
      // Direction and allowed size change with each step of the view, so the distance must be
      // found anew.
      fitted = false;
      owed = true;
    }
    if (entrance < WELCOME_OPENING_DURATION) {
      entrance = Math.min(WELCOME_OPENING_DURATION, entrance + delta);
      owed = true;
    }
  }

  function request(): void {
    if (!frame && !released && !page.hidden) frame = requestAnimationFrame(tick);
  }

  function cancelFrame(): void {
    cancelAnimationFrame(frame);
    frame = 0;
    last = null;
  }

  /** `refit` where the car's place in the window changes as well. */
  function invalidate({refit = false} = {}): void {
    if (refit) fitted = false;
    // With no frame booked the loop was at rest, and that time must not count. With one booked,
    // the clock is kept so that running motion goes on evenly.
    if (!frame) last = null;
    owed = true;
    request();
  }

  // Compiles once: 'soon' keeps out a second call during the wait. On a hidden page it stays 'no',
  // so that a later tick or setRunning can try again.
  async function prepare(): Promise<void> {
    if (released || page.hidden || !car || prepared !== 'no') return;
    prepared = 'soon';
    try {
      await compileWith(surface, scene, null);
    } catch {
      // The first frame then tries for itself.
    }
    // The scene may have been destroyed during the wait.
    if (released) return;
    prepared = 'yes';
    last = null;
    invalidate();
  }

  function resize(): void {
    const [width, height] = [container.clientWidth, container.clientHeight];
    // A container without size would give a useless aspect, so the last size stays until the
    // observer reports a real one.
    if (!width || !height || released) return;
    renderer.setPixelRatio(heroPresentationPixelRatio({width, height}));
    // False leaves the canvas's CSS size to the page's styles.
    renderer.setSize(width, height, false);
    camera.aspect = width / height;
    camera.fov = fieldOfView(camera.aspect);
    camera.updateProjectionMatrix();
    invalidate({refit: true});
  }

  function arrive(model: Group): void {
    // This model never joined the scene, so nothing else would dispose of it.
    if (released) {
      disposeObject(model);
      return;
    }
    if (!surface.environment) return;
    car = placeCar(model, surface.environment.texture);
    scene.add(model);
    street.shadows.attach(model);
    // A halted scene plays no entrance: it goes straight to the resting car and the final pose.
    if (!running) {
      entrance = WELCOME_OPENING_DURATION;
      phase.finish();
    }
    fitted = false;
    void prepare();
  }

  const streetLight = new AbortController();
  const tooLate = setTimeout(() => streetLight.abort(), STREET_LIGHT_WITHIN);

  /** A street's real light on the car, where it comes in time. */
  async function lightFromStreet(): Promise<void> {
    try {
      const next = await loadHeroLighting(renderer, {signal: streetLight.signal});
      // Light that comes after destroy has no scene to go to and is freed here.
      if (released || !surface.environment) {
        next.dispose();
        return;
      }
      replaceHeroEnvironment(scene, surface.environment, next);
      // arrive reads the light from here, so a car that comes later gets the street's and not the
      // studio's.
      surface.environment = next;
      owed = true;
      if (running) invalidate();
    } catch {
      // The studio's light stays.
    } finally {
      clearTimeout(tooLate);
    }
  }

  const sizes = new ResizeObserver(resize);

  function destroy(): void {
    if (released) return;
    // Set before all else, because late loads, frames and compiling check it to see that they must
    // stop.
    released = true;
    streetLight.abort();
    running = false;
    cancelFrame();
    sizes.disconnect();
    renderer.domElement.removeEventListener('webglcontextlost', lose);
    disposeSurface(surface);
  }

  // Takes the scene away before telling the host, and tells it once at most: a failure after
  // destroy is silent.
  function fail(): void {
    if (released) return;
    destroy();
    options.onFailure?.();
  }

  function lose(event: Event): void {
    event.preventDefault();
    fail();
  }

  renderer.domElement.addEventListener('webglcontextlost', lose);
  void lightFromStreet();
  sizes.observe(container);
  // Sets the first size now, without waiting for the observer.
  resize();
  // The catch also covers errors thrown in arrive, so a car that cannot be placed ends the scene
  // like one that cannot be loaded.
  new GLTFLoader()
    .loadAsync(MODEL)
    .then(({scene: model}) => arrive(model))
    .catch(fail);

  return {
    setTheme(name) {
      if (released || !theme.set(name, {immediate: settled()})) return false;
      invalidate();
      return true;
    },

    setRunning(next) {
      if (released) return;
      if (next === running) {
        if (!next && page.hidden) cancelFrame();
        return;
      }
      running = next;
      last = null;
      if (!next) {
        // This drops a booked frame too, so an owed change is booked again; that tick draws it
        // without moving anything.
        cancelFrame();
        if (owed) request();
      } else if (car) {
        void prepare();
        invalidate();
      }
    },

    setPhase(name) {
      if (released || name === phase.state().name) return false;
      const immediate = settled();
      if (!phase.set(name, {immediate})) return false;
      // Otherwise a halted scene would show the car partway along its roll. A view chosen before
      // the first picture skips the entrance as well.
      if (immediate) entrance = WELCOME_OPENING_DURATION;
      invalidate({refit: true});
      return true;
    },

    replay() {
      // Only the first view, with its opening played to the end, can start over.
      const played = ready && phase.state().name === 'intro' && entrance >= WELCOME_OPENING_DURATION;
      if (released || !played) return false;
      entrance = 0;
      last = null;
      // Starts the scene even if the host had halted it.
      running = true;
      invalidate({refit: true});
      return true;
    },

    destroy,
  };
}
