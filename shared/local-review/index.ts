import {page} from '../page-scope.ts';
import {type LocalReviewHost, openWorkspace} from './open-workspace.ts';

declare global {
  interface PageNames {
    ostrelLocalReview: LocalReviewHost;
  }
}

const say = (text: string) => {
  const line = document.getElementById('status');
  if (line) line.textContent = text;
};

// Any other page that came to lend an object of this name would be handed a session.
const atStarter = location.href === process.env['LOCAL_REVIEW'];

async function open(): Promise<void> {
  const create = page.createApi;
  if (!create) throw new Error();
  location.replace(await openWorkspace(atStarter ? page.ostrelLocalReview : undefined, {create, say}));
}

open().catch(failure => say(failure?.message || 'Вписването не завърши. Стартирайте приложенията отново.'));
