import {whenFetched, whenIdle} from '../../shared/late-script.ts';
import type {ApiClient} from '../../shared/lib/api-client.ts';
import {page} from '../../shared/page-scope.ts';
import type {Id, LiveEvent, TicketStatus} from '../../shared/records.ts';
import type {SupportRide} from '../support-dialogs/desk.ts';
import type {SupportDialogs} from '../support-dialogs/support-dialogs.ts';

/** What the passenger reads of a ticket's state. */
export const STATUS: Record<TicketStatus, string> = {
  new: 'Получен',
  in_review: 'Разглежда се',
  waiting_info: 'Нужна е информация от теб',
  resolved: 'Приключен',
};

export interface SupportOptions {
  api: ApiClient;
  modal(markup: string): HTMLElement;
  closeModal(options?: {instant?: boolean}): void;
  esc(value: unknown): string;
  getUserId(): Id | null;
  /** Makes the ids by which the server knows a request that is sent again. */
  uuid?: () => string;
}

export type Support = ReturnType<typeof create>;

/** From these screens a passenger may turn to the team. */
const SCREENS = ['s-active', 's-history', 's-profile'];

/** The passenger's conversations with the service's team. Their dialogs come with a script of their own. */
export function create(options: SupportOptions) {
  let dialogs: SupportDialogs | null = null;
  let newest = 0;

  const load = whenFetched('/support-dialogs.js', () => {
    dialogs ??= page.createSupportDialogs?.({...options, STATUS}) ?? null;
    return dialogs;
  });

  document.addEventListener('screenchange', event => {
    if (!dialogs && SCREENS.includes((event as CustomEvent).detail)) whenIdle(() => void load().catch(() => {}));
  });

  const screen = () => document.querySelector('.screen.visible');

  async function open(show: (dialogs: SupportDialogs) => void): Promise<void> {
    if (dialogs) return show(dialogs);
    const mine = ++newest;
    const [owner, from] = [options.getUserId(), screen()];
    const waited = () => mine === newest && options.getUserId() === owner && screen() === from;
    try {
      const loaded = await load();
      if (waited()) show(loaded);
    } catch (failure) {
      if (waited()) page.toast?.((failure as Error).message, 'error');
    }
  }

  return {
    openList: (page = 1) => void open(dialogs => dialogs.openList(page)),
    /** A new ticket, about the ride when one is given. */
    compose: (ride: SupportRide | null = null) => void open(dialogs => dialogs.compose(ride)),
    requestDeletion: () => void open(dialogs => dialogs.requestDeletion()),
    openTicket: (id: Id) => void open(dialogs => dialogs.openTicket(id)),
    onUpdate: (message: LiveEvent) => dialogs?.onUpdate(message),
    /** Another session: nothing of this one may stay. */
    invalidate(): void {
      newest++;
      dialogs?.invalidate();
    },
  };
}
