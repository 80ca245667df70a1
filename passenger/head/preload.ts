const WIDE = '(orientation: landscape) and (min-width: 480px)';

/**
 * The photograph behind sign-in; its style would ask for it only once the screen shows. A link would do the same, but
 * browsers complain of one whose picture a busy phone draws late.
 */
export function preloadWelcomePicture(): void {
  const picture = new Image();
  picture.fetchPriority = 'low';
  afterScripts(() => {
    picture.src = matchMedia(WIDE).matches ? '/media/ioniq-dusk-wide-v1.webp' : '/media/ioniq-dusk-portrait-v1.webp';
  });
}

/** What the ride's screen is made of; the page marks it as coming soon. */
export function preloadRideScreen(): void {
  afterScripts(() => {
    for (const {rel, href} of document.querySelectorAll<HTMLLinkElement>('link[rel^="soon-"]')) {
      const as = rel === 'soon-script' ? 'script' : 'style';
      document.head.append(Object.assign(document.createElement('link'), {rel: 'preload', as, href}));
    }
  });
}

/**
 * Browsers fetch in the order in which they are asked. The rest of the head is read right after this script, so what
 * waits for the next task comes after the page's own scripts.
 */
export const afterScripts = (work: () => void) => setTimeout(work);
