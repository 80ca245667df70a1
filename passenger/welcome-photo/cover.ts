/*
 * Switches the login screen between three modes, cover, guide and form, and keeps the 3D scene in
 * step with what is on view. Buttons, tabs, arrow keys and swipes end in select, openForm or
 * leaveGuide; these set the texts and call showMode, which hides and shows the parts and then
 * calls updateStage. That last step decides from the mode, the slide and the device's limits
 * whether the scene may run, so outside events such as a reconnection or a change of visibility
 * call it directly. The scene loads only after the passenger has pressed for it on the car's
 * slide.
 */
import {whenReconnected} from '../../shared/connection.ts';
import {importModule} from '../../shared/import-module.ts';
import {page} from '../../shared/page-scope.ts';
import {createGuide, type GuideModule} from './guide.ts';
import {CAR, SLIDES, swipeDirection} from './slides.ts';

type Mode = 'auth' | 'guide' | 'cover';

const POSTER = '/models/passenger-hyundai-preview.png';

/** Leads between the sign-in form, the guide to how the service works and, on pages that have one, a cover. */
export function startCover(): void {
  const screen = document.getElementById('s-login');
  const stage = document.getElementById('welcome-architectural-stage');
  if (!screen || !stage) return;

  const get = <E extends HTMLElement = HTMLButtonElement>(id: string) => screen.querySelector<E>(`#${id}`);
  const press = (id: string, work: () => void) => get(id)?.addEventListener('click', work);
  const show = (id: string, shown: boolean) => {
    const element = get(id);
    if (element) element.hidden = !shown;
  };
  const say = (id: string, text: string) => {
    const element = get(id);
    if (element) element.textContent = text;
  };

  const phoneFirst = screen.dataset['phoneFirst'] === 'true';
  const visual = get<HTMLElement>('welcome-visual');
  const poster = get<HTMLImageElement>('welcome-guide-poster');
  // The tabs must stand in the page in the order of their data-welcome-slide numbers: clicks and
  // focus go by position in this list, while the selected mark goes by the number.
  const tabs = [...screen.querySelectorAll<HTMLButtonElement>('[data-welcome-slide]')];
  const stillness = matchMedia('(prefers-reduced-motion: reduce)');
  const connection = (navigator as {connection?: EventTarget & {saveData?: boolean}}).connection;

  let mode: Mode = phoneFirst ? 'auth' : 'cover';
  let slide = 0;
  let intent: 'login' | 'register' = 'login';
  // The passenger has pressed for the moving car. Leaving the slide or a limited device clears it,
  // so coming back shows the poster until the button is pressed again.
  let carAsked = false;
  let swipe: {pointer: number; x: number; y: number} | null = null;

  // Asked afresh at every use, so a changed setting counts from the next updateStage on.
  const limited = () =>
    stillness.matches ||
    connection?.saveData === true ||
    page.OstrelUiMotion?.current().tier === 'low' ||
    document.documentElement.dataset['iosReducedMotion'] === 'true';

  const guide = createGuide({
    container: stage,
    load: (): Promise<GuideModule> => importModule('/shared/maps/architectural-guide.js'),
    visible: () => screen.classList.contains('visible') && !document.hidden,
    limited,
    onState(state) {
      stage.dataset['state'] = state;
      get('welcome-pause')?.setAttribute('aria-busy', String(state === 'loading'));
      // The poster gives way only to a scene that is ready; any other state, such as failed or
      // limited, brings it back.
      if (poster) poster.hidden = state === 'ready' && carAsked;
    },
  });

  // The stage is updated last, because updateStage reads the new mode.
  function showMode(next: Mode) {
    mode = next;
    Object.assign(screen?.dataset ?? {}, {welcomeMode: mode, formOpen: String(mode === 'auth')});
    show('welcome-guide-signin', mode === 'guide');
    const cover = get<HTMLElement>('welcome-cover');
    if (cover) Object.assign(cover, {hidden: mode !== 'cover', inert: mode !== 'cover'});
    show('welcome-layout', mode !== 'cover');
    show('welcome-visual', mode === 'guide');
    show('welcome-intro', mode === 'guide');
    show('welcome-auth', mode === 'auth');
    document.dispatchEvent(new CustomEvent('passenger-auth-visibility', {detail: {visible: mode === 'auth'}}));
    updateStage();
  }

  // Can be called at any time and repeatedly: it works everything out from the present state. When
  // the car is out of view or motion is limited, carAsked falls first, so guide.show gets false
  // and takes the scene down.
  function updateStage() {
    const carInView = mode === 'guide' && slide === CAR;
    const still = limited();
    if (visual) visual.dataset['guideMotion'] = still ? 'still' : 'full';
    if (!carInView || still) carAsked = false;
    guide.show(carInView && carAsked, {step: slide});
    // The picture is left unloaded until its slide is first seen. A failed load removes src, which
    // makes this line ask again at the next update.
    if (carInView && poster && !poster.hasAttribute('src')) poster.src = page.ostrelAssetUrl?.(POSTER) ?? POSTER;
    show('welcome-view-controls', carInView && !still);
  }

  // Without a wish the form keeps the last one, so a passenger who chose to register and then
  // looked at the guide still gets the registration title.
  function openForm({wish = intent, focus = true} = {}) {
    intent = wish;
    const title = intent === 'register' ? 'Създай акаунт' : 'Вход в Острел';
    say('welcome-auth-title', phoneFirst ? 'Вход или регистрация' : title);
    showMode('auth');
    const code = get<HTMLElement>('login-code-step');
    const step = code?.checkVisibility() ? 'code' : 'phone'; // nothing of the form is visible before it is shown
    if (screen) screen.dataset['welcomeStep'] = step;
    if (focus) get(step === 'code' ? 'login-code' : 'login-phone')?.focus({preventScroll: true});
  }

  // An index outside SLIDES changes nothing. That is what stops an arrow key or a swipe at the
  // ends: slide 0 minus 1 gives -1, which has no entry.
  function select(index: number, {focusTab = false} = {}) {
    const chosen = SLIDES[index];
    if (!chosen) return;
    const opened = mode !== 'guide';
    if (opened || index !== slide) carAsked = false;
    slide = index;

    say('welcome-tour-title', chosen.title);
    say('welcome-tour-description', chosen.description);
    get('welcome-guide-art')?.setAttribute('aria-label', chosen.picture);
    if (visual) visual.dataset['guideStep'] = String(index);
    // Noted before anything is hidden, since hiding the focused element can take its focus away.
    // Going from slide 1 to 0 with the back button hides that very button, and the focus then
    // moves to the title below.
    const focused = document.activeElement;
    show('welcome-guide-prev', index > 0);
    const forward = get('welcome-guide-next')?.querySelector('span');
    if (forward) forward.textContent = index === SLIDES.length - 1 ? 'Към входа ' : 'Напред ';
    for (const tab of tabs) {
      const selected = tab.dataset['welcomeSlide'] === String(index);
      tab.setAttribute('aria-pressed', String(selected));
      tab.setAttribute('aria-current', selected ? 'step' : 'false');
      // Only the selected tab is a stop for the Tab key; the arrow keys reach the others.
      tab.tabIndex = selected ? 0 : -1;
    }
    showMode('guide');

    if (focusTab) tabs[index]?.focus();
    else if (opened || (focused instanceof HTMLElement && focused.closest('[hidden]'))) {
      get('welcome-tour-title')?.focus({preventScroll: true});
    }
  }

  // Goes back to where the guide was opened from and puts the focus on a button there. The form is
  // told not to take the focus, which would otherwise land in its input first.
  function leaveGuide() {
    if (phoneFirst) openForm({focus: false});
    else showMode('cover');
    get(phoneFirst ? 'welcome-explore' : 'welcome-begin')?.focus({preventScroll: true});
  }

  // Finishing the guide leads on to the form; on phone-first pages the form is also where the
  // guide began, so finishing and leaving are the same.
  const closeGuide = () => (phoneFirst ? leaveGuide() : openForm());

  press('welcome-explore', () => select(0));
  press('welcome-guide-prev', () => select(slide - 1));
  press('welcome-guide-next', () => (slide === SLIDES.length - 1 ? closeGuide() : select(slide + 1)));
  press('welcome-guide-signin', closeGuide);
  press('welcome-begin', () => openForm({wish: 'login'}));
  press('welcome-register', () => openForm({wish: 'register'}));
  press('welcome-pause', () => {
    if (mode !== 'guide' || slide !== CAR || limited()) return;
    // Set before guide.show, because a scene that already stands reports ready during that call
    // and onState hides the poster only if this is true. The replay also lifts an earlier failure.
    carAsked = true;
    guide.show(true, {step: slide, replay: true});
  });
  press('welcome-back', () => {
    if (phoneFirst) {
      page.OstrelPassengerIdentity?.back();
      openForm();
    } else {
      showMode('cover');
      get('welcome-begin')?.focus({preventScroll: true});
    }
  });

  for (const [index, tab] of tabs.entries()) {
    tab.addEventListener('click', () => select(index));
    tab.addEventListener('keydown', event => {
      // Among the tabs the arrows wrap around: with four slides, left from tab 0 gives (0 + 4 - 1)
      // % 4 = 3.
      const count = SLIDES.length;
      const targets: Record<string, number> = {
        ArrowLeft: (index + count - 1) % count,
        ArrowRight: (index + 1) % count,
        Home: 0,
        End: count - 1,
      };
      const target = targets[event.key];
      if (target === undefined || isShortcut(event)) return;
      // Also marks the key as taken for the screen's own keydown listener, which the event reaches
      // next; without it one press would turn two slides.
      event.preventDefault();
      select(target, {focusTab: true});
    });
  }

  screen.addEventListener('keydown', event => {
    if (mode !== 'guide' || event.defaultPrevented || isShortcut(event)) return;
    if (event.key === 'Escape') leaveGuide();
    else if (event.key === 'ArrowLeft') select(slide - 1);
    else if (event.key === 'ArrowRight') select(slide + 1);
    else return;
    event.preventDefault();
  });

  visual?.addEventListener('pointerdown', event => {
    const {isPrimary, pointerType, pointerId, clientX, clientY, target} = event;
    const onButton = target instanceof Element && target.closest('button');
    // A mouse, a second finger or a press on a button starts no swipe, so buttons inside the
    // picture keep their plain click.
    if (isPrimary && pointerType !== 'mouse' && !onButton) swipe = {pointer: pointerId, x: clientX, y: clientY};
  });
  visual?.addEventListener('pointercancel', () => {
    swipe = null;
  });
  visual?.addEventListener('pointerup', ({pointerId, clientX, clientY}) => {
    const began = swipe;
    // A pointer other than the one that began is ignored and leaves the swipe going; with no swipe
    // begun the comparison fails as well.
    if (began?.pointer !== pointerId) return;
    swipe = null;
    const direction = swipeDirection(clientX - began.x, clientY - began.y);
    if (mode === 'guide' && direction) select(slide + direction);
  });

  document.addEventListener('passenger-auth-step', event => {
    const {step} = (event as CustomEvent<{step: string}>).detail;
    // Steps announced while the form is hidden are passed over; openForm works out the step itself
    // when it shows the form.
    if (mode === 'auth' && (step === 'phone' || step === 'code')) screen.dataset['welcomeStep'] = step;
  });
  poster?.addEventListener('error', () => poster.removeAttribute('src')); // and no broken frame; it is asked for again
  whenReconnected(updateStage);
  document.addEventListener('screenchange', updateStage);
  document.addEventListener('visibilitychange', updateStage);
  stillness.addEventListener('change', updateStage);
  connection?.addEventListener('change', updateStage);
  // The scene is given up as the page goes, but carAsked stays. If the browser brings the page
  // back from its cache, updateStage can therefore load the scene again.
  window.addEventListener('pagehide', () => {
    swipe = null;
    guide.stop();
  });
  window.addEventListener('pageshow', event => {
    if (event.persisted) updateStage();
  });

  // Last, once the guide and the listeners exist, as it already calls guide.show through
  // updateStage and announces whether the form is visible.
  showMode(mode);
}

/** With one of these keys the arrows belong to the browser: its Back and Forward. */
const isShortcut = ({altKey, ctrlKey, metaKey}: KeyboardEvent) => altKey || ctrlKey || metaKey;
