/** The installed app's own link, `/#ostrel-app`, leads to `/app/`, now and whenever the fragment changes to it. */
export function followInstallLink(page: Pick<Window, 'location' | 'addEventListener'>): void {
  const follow = () => {
    if (page.location.pathname === '/' && page.location.hash === '#ostrel-app') page.location.replace('/app/');
  };
  follow();
  page.addEventListener('hashchange', follow);
}
