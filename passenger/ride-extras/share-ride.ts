/*
 * Asks the server for a link to the current ride and lets the passenger send it or withdraw it. A
 * call runs from the POST through a dialog with disabled buttons to offer(), which shows the
 * expiry and enables them. After a wait on the server, current() checks that the ride and the
 * session are still the same, so a late answer opens no dialog and shows no toast for a ride that
 * is gone.
 */
import {soon} from '../../shared/in-time.ts';
import {icon} from '../../shared/lib/page.ts';
import {page} from '../../shared/page-scope.ts';
import type {RideRecord, RideShare} from '../../shared/records.ts';
import type {ShellTools} from '../app/ride/ride-extras.ts';
import {element, messageOf, toast} from '../page/library.ts';

const UNNOTICED = 300; // ms that a tap may go without an answer

/** A link by which others follow the ride without an account. */
export function createShare(tools: ShellTools) {
  const {ask, CHANGE_LIMIT, closeModal, fitted, modal, passengerDateTime, passengerSession, passengerText} = tools;
  // The ride whose link is being asked for; another tap for it returns at once.
  let asking: RideRecord['id'] | null = null;

  function shareFrom(value: unknown): {link: string; until: string} | null {
    const share = fitted(value, {url: 'string', expires_at: 'string'}) as Partial<RideShare> | undefined;
    const link = ownAddress(share?.url ?? '');
    return link ? {link, until: passengerDateTime(share?.expires_at)} : null;
  }

  return async function shareRide({id}: RideRecord): Promise<void> {
    if (asking === id) return;
    asking = id;
    const path = `/api/rides/${encodeURIComponent(id)}/share`;
    const session = passengerSession();
    // currentRide is read through tools at every check, because destructuring it above would
    // freeze the value found when createShare ran.
    const current = () => tools.currentRide?.id === id && session();
    let dialog: ReturnType<typeof openDialog> | null = null;
    try {
      const asked = ask('POST', path, {body: {}, limit: CHANGE_LIMIT, read: shareFrom});
      // The link may still be missing when the dialog opens; the same promise is awaited again
      // below.
      await soon(asked, UNNOTICED);
      if (current()) dialog = openDialog(path, current);
      const {link, until} = await asked;
      if (current()) dialog?.offer(link, until);
    } catch (failure) {
      dialog?.close();
      if (current()) toast(messageOf(failure), 'error');
    } finally {
      // A request for another ride may have taken the marker meanwhile and must keep it.
      if (asking === id) asking = null;
    }
  };

  /** Its buttons wait for the link. */
  function openDialog(path: string, current: () => boolean) {
    const holder = modal(`
      <section>
        <header class="dialog-head"><h2>Сподели пътуването</h2><button class="icon-btn icon-flat" type="button" id="share-close" aria-label="Затвори">${icon('x')}</button></header>
        <p class="note" id="share-note" data-waiting></p>
        <button class="btn btn-main" type="button" id="share-copy" disabled>Изпрати линка</button>
        <button class="btn btn-quiet" type="button" id="share-revoke" disabled>Спри споделянето</button>
      </section>`);
    const dialog = holder.querySelector('dialog');
    const note = element('share-note');
    const send = element<HTMLButtonElement>('share-copy');
    const revoke = element<HTMLButtonElement>('share-revoke');
    const tell = (until: string) => {
      note.textContent = `Линкът показва текущия маршрут на хората, на които го изпратиш. Валиден е до ${until}. При приключване точният маршрут се скрива.`;
    };
    const close = () => {
      // closeModal is not told which dialog to close, so it is called only while this one is still
      // in the page.
      if (dialog?.isConnected) closeModal();
    };
    tell(passengerDateTime(new Date().toISOString())); // unseen, it keeps the place
    element('share-close').addEventListener('click', close);
    revoke.addEventListener('click', async () => {
      if (revoke.disabled || !current()) return;
      revoke.disabled = true;
      try {
        await ask('DELETE', path, {limit: CHANGE_LIMIT, read: answer => answer || null});
        if (!current()) return;
        close();
        toast('Споделянето е спряно. Старият линк вече не работи.', 'success');
      } catch (failure) {
        if (!current()) return;
        revoke.disabled = false;
        toast(messageOf(failure), 'error');
      }
    });

    return {
      close,
      offer(link: string, until: string): void {
        tell(until);
        delete note.dataset['waiting'];
        send.disabled = revoke.disabled = false;
        // Added only now because the link was unknown before; offer runs at most once per dialog.
        send.addEventListener('click', () => {
          if (current()) void give(link);
        });
      },
    };
  }

  async function give(link: string): Promise<void> {
    const title = passengerText('Острел такси — моето пътуване');
    try {
      if (page.OstrelIOSPassenger?.share) await page.OstrelIOSPassenger.share(link);
      else if (navigator.share) await navigator.share({title, url: link});
      else {
        await navigator.clipboard.writeText(link);
        toast('Линкът е копиран — изпрати го на близък човек.', 'success');
      }
    } catch (failure) {
      // Dismissing the browser's sheet rejects with AbortError, which is no fault to report.
      // Object() keeps a null rejection from throwing here.
      if (Object(failure).name !== 'AbortError') toast(messageOf(failure), 'error');
    }
  }
}

/** The address, if it lies on this very service: any other would lead the passenger's people astray. */
function ownAddress(path: string): string | null {
  // An empty string would resolve to the origin itself and pass the check below.
  if (!path) return null;
  try {
    // /share/k7 gains this origin and passes, //elsewhere.example/share/k7 resolves to another
    // host, and javascript: has the origin "null".
    const {origin, href} = new URL(path, location.origin);
    return origin === location.origin ? href : null;
  } catch {
    return null;
  }
}
