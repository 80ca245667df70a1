// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import {importModule} from '../../shared/import-module.ts';
import type * as SceneModule from '../welcome-scene/welcome-scene.ts';
import {createLifecycle} from './lifecycle.ts';
import {type FormStep, isFormStep, spokenForm, spokenStep, TOUR} from './steps.ts';

type Place = 'intro' | FormStep;

const SCENE = '/shared/maps/welcome-scene.js';
const GLIDE = 'cubic-bezier(.22,1,.36,1)';
const SETTLE = 'cubic-bezier(.16,1,.3,1)';

/** Leads through the tour beside the live car, and from it into the sign-in form while the camera rises above the car. */
export function startTour(): void {
  const screen = document.getElementById('s-login');
  const stage = document.getElementById('welcome-stage');
  if (!screen || !stage) return;

  // Looks inside the sign-in screen alone and may find nothing; say() and show() then do nothing.
  const get = <E extends HTMLElement = HTMLElement>(id: string) => screen.querySelector<E>(`#${id}`);
  const say = (id: string, text: string) => {
    const element = get(id);
    if (element) element.textContent = text;
  };
  const show = (id: string, shown: boolean) => {
    const element = get(id);
    if (element) element.hidden = !shown;
  };

  const visual = get('welcome-visual');
  const tabs = [...screen.querySelectorAll<HTMLButtonElement>('[data-welcome-slide]')];
  const stillness = matchMedia('(prefers-reduced-motion: reduce)');
  // Not every browser has navigator.connection, hence the optional type and the optional calls on
  // it.
  const connection = (navigator as {connection?: EventTarget & {saveData?: boolean}}).connection;

  // Index into TOUR. It is kept while the form is open, so going back returns to the same step.
  let selected = 0;
  let pictureMotion: Animation | undefined;
  let panelMotion: Animation | undefined;
  let textMotion: Animation | undefined;

  const shown = () => screen.classList.contains('visible') && !document.hidden;
  // A wish to save data counts like reduced motion: the scene is not even loaded.
  const limited = () => stillness.matches || connection?.saveData === true;
  const formOpen = () => screen.dataset['formOpen'] === 'true';
  /** Whether the form is at its code step, be the form itself in view or not. */
  const codeAsked = () => {
    // The computed display is the step's own and stays the same when a parent is hidden, so the
    // answer holds while the form is out of view.
    const step = get('login-code-step');
    return step !== null && getComputedStyle(step).display !== 'none';
  };

  const lifecycle = createLifecycle({
    active: shown,
    limited,
    // The scene's code is fetched when the lifecycle first wants it; the import at the top brings
    // in types alone.
    load: (): Promise<typeof SceneModule> => importModule(SCENE),
    mount: ({mountWelcomeScene}, {ready, failure}) =>
      mountWelcomeScene(stage, {theme: rootTheme(), onReady: ready, onFailure: failure}),
    theme: rootTheme,
    fallback(still) {
      const controls = get('welcome-view-controls');
      // Focus has to move before the controls are hidden below, or a keyboard user would lose
      // their place. A hidden page keeps its focus where it is.
      if (still && !document.hidden && controls?.contains(document.activeElement)) {
        if (formOpen()) focusForm();
        else focus('welcome-begin');
      }
      stage.dataset['ready'] = String(!still);
      stage.setAttribute('aria-hidden', String(still));
      if (controls) controls.hidden = still;
    },
  });

  const focus = (id: string) => get(id)?.focus({preventScroll: true});

  function focusForm(): void {
    const field = get<HTMLInputElement>(codeAsked() ? 'login-code' : 'login-phone');
    // A disabled field cannot take focus, so the back button takes it instead.
    if (field && !field.disabled) field.focus({preventScroll: true});
    else focus('welcome-back');
  }

  function stopMotion(): void {
    for (const motion of [pictureMotion, panelMotion, textMotion]) motion?.cancel();
  }

  function rise(element: HTMLElement | null, from: number, duration: number): Animation | undefined {
    return element?.animate?.(
      [
        {opacity: from, transform: 'translateY(8px)'},
        {opacity: 1, transform: 'none'},
      ],
      {duration, easing: SETTLE},
    );
  }

  function select(index: number): void {
    const step = TOUR[index];
    // An index without a step is ignored, and so is a choice made while the form is open, whose
    // label and phase must stay.
    if (!step || formOpen()) return;
    selected = index;
    textMotion?.cancel();
    if (screen) screen.dataset['welcomeTour'] = step.phase;
    // The second of four steps reads '02 / 04'.
    say('welcome-tour-count', `${String(index + 1).padStart(2, '0')} / ${String(TOUR.length).padStart(2, '0')}`);
    say('welcome-tour-label', step.label);
    say('welcome-tour-title', step.title);
    say('welcome-tour-description', step.description);
    stage?.setAttribute('aria-label', spokenStep(step));
    for (const tab of tabs) {
      const chosen = tab.dataset['welcomeSlide'] === String(index);
      tab.setAttribute('aria-selected', String(chosen));
      // One tab is in the Tab order at a time; the arrow keys reach the others.
      tab.tabIndex = chosen ? 0 : -1;
    }
    // The phase is stored first, so a scene that sync() starts loading opens on this step.
    lifecycle.setPhase(step.phase);
    lifecycle.sync();
    if (!limited()) textMotion = rise(get('welcome-tour-copy'), 0.55, 320);
  }

  function go(target: string): void {
    // The name may come from an event, so an unknown one changes nothing.
    if (target !== 'intro' && !isFormStep(target)) return;
    const place: Place = target;
    const step = TOUR[selected] ?? TOUR[0];
    stage?.setAttribute('aria-label', place === 'intro' ? spokenStep(step) : spokenForm(place));
    const phase = place === 'intro' ? step.phase : place;
    // Already there: the scene is brought up to date, but nothing is animated again.
    if (screen?.dataset['welcomeStep'] === place) {
      lifecycle.setPhase(phase);
      lifecycle.sync();
      return;
    }
    // Measured before running motion is cancelled, so an interrupted glide goes on from where the
    // picture is seen. The second box is measured after the cancel and the layout change, and so
    // is the resting place.
    const before = visual?.getBoundingClientRect();
    stopMotion();
    Object.assign(screen?.dataset ?? {}, {formOpen: String(place !== 'intro'), welcomeStep: place});
    show('welcome-intro', place === 'intro');
    show('welcome-auth', place !== 'intro');
    lifecycle.setPhase(phase);
    lifecycle.sync();
    const after = visual?.getBoundingClientRect();
    if (limited() || lifecycle.state().paused || !before || !after) return;
    // A box without size is not laid out, and glide() would divide by zero.
    if (!before.width || !before.height || !after.width || !after.height) return;
    pictureMotion = glide(before, after);
    panelMotion = rise(get(place === 'intro' ? 'welcome-intro' : 'welcome-auth'), 0.76, 220);
  }

  /** The picture goes on from the box that it had, without being squeezed. */
  function glide(before: DOMRect, after: DOMRect): Animation | undefined {
    // Distance between the centres of the two boxes. From 400 by 300 to 200 by 200, both at 0,0, x
    // is 200 - 100 = 100 and y is 150 - 100 = 50.
    const x = before.x + before.width / 2 - after.x - after.width / 2;
    const y = before.y + before.height / 2 - after.y - after.height / 2;
    // One scale for both axes keeps the proportions. In the same example it is the smaller of 2
    // and 1.5, so the picture starts at 300 by 300 inside the old box.
    const scale = Math.min(before.width / after.width, before.height / after.height);
    // A box that has hardly moved needs no 800 ms animation.
    if (Math.abs(x) + Math.abs(y) + Math.abs(scale - 1) <= 0.01) return undefined;
    return visual?.animate?.([{transform: `translate(${x}px, ${y}px) scale(${scale})`}, {transform: 'none'}], {
      duration: 800,
      easing: GLIDE,
    });
  }

  get('welcome-begin')?.addEventListener('click', () => {
    // Goes back to the code step if the form was left there. The form must be shown before its
    // field can take focus.
    go(codeAsked() ? 'code' : 'phone');
    focusForm();
  });
  get('welcome-back')?.addEventListener('click', () => {
    go('intro');
    focus('welcome-begin');
  });
  get('welcome-pause')?.addEventListener('click', () => void lifecycle.replay());

  for (const [index, tab] of tabs.entries()) {
    tab.addEventListener('click', () => select(index));
    tab.addEventListener('keydown', event => {
      const last = tabs.length - 1;
      // The arrows wrap round: with four tabs, ArrowRight on index 3 leads to 0.
      const targets: Record<string, number> = {
        ArrowLeft: index === 0 ? last : index - 1,
        ArrowRight: index === last ? 0 : index + 1,
        Home: 0,
        End: last,
      };
      const target = targets[event.key];
      // Other keys keep what the browser does with them.
      if (target === undefined) return;
      event.preventDefault();
      select(target);
      tabs[target]?.focus();
    });
  }

  function update({type}: Event): void {
    // A change of the motion or data setting ends running animations at once; so does leaving the
    // screen. A new theme lets them finish.
    if (!shown() || type === 'change') stopMotion();
    lifecycle.sync();
  }

  document.addEventListener('passenger-auth-step', event => {
    // Follows the sign-in from one step to the next, but does not open a form that is closed.
    if (formOpen()) go((event as CustomEvent<{step: string}>).detail.step);
  });
  for (const news of ['themechange', 'screenchange', 'visibilitychange']) document.addEventListener(news, update);
  stillness.addEventListener('change', update);
  connection?.addEventListener('change', update);
  window.addEventListener('pageshow', update);
  // The scene is let go with the page. If the browser brings the page back from its cache,
  // pageshow runs sync(), which loads it again.
  window.addEventListener('pagehide', () => {
    stopMotion();
    lifecycle.destroy();
  });

  lifecycle.sync();
}

/**
 * Read afresh at each mount and sync, so a theme change reaches a scene that is already there.
 */
const rootTheme = () => document.documentElement.dataset['theme'] ?? 'dark';
