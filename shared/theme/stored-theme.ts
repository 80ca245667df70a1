/**
 * Gives the service's other pages the chosen colours before their style sheets paint anything. The passenger page has
 * its appearance controller for that.
 */
export function paintStoredTheme(): void {
  let theme: string | null = null;
  try {
    theme = localStorage.getItem('kx_theme');
  } catch {
    // a device that blocks its storage has chosen nothing
  }
  document.documentElement.dataset['theme'] = theme ?? 'light';
}
