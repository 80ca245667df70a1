/*
 * Shows the passenger's tickets page by page and opens a ticket's conversation when its row is
 * pressed. Opening the list begins a view and loads the wanted page; the answer is checked, drawn
 * through a painter that touches only changed rows, and followed by the page buttons. The same
 * load serves the first opening, the retry button and the refresh that the desk may ask for. A
 * counter shared by all openings makes sure that only the latest request may draw.
 */
import {icon} from '../../shared/lib/page.ts';
import type {Id, TicketStatus, TicketSummary} from '../../shared/records.ts';
import {isId, messageOf, type SupportDesk, type SupportPages, TICKETS} from './desk.ts';
import {createPainter} from './paint.ts';

const PAGE = 20; // tickets

/** All tickets of the passenger, the newest first. */
export function createTicketList({STATUS, esc, begin, read, time}: SupportDesk, pages: SupportPages) {
  let newest = 0;

  // Values from the ticket pass through esc before they enter the markup. A state that STATUS
  // doesn't know gets general words, so the row still appears.
  function row({id, ride_number: ride, status, updated_at, message}: TicketSummary): string {
    const state = STATUS[status as TicketStatus] ?? 'Обновяваме статуса';
    return `<button class="row" type="button" data-ticket="${esc(id)}"><span><b>${esc(ride ? `Курс №${ride}` : 'Общ сигнал')}</b><small>${esc(`${state} · ${time(updated_at)}`)}</small><span class="support-excerpt" data-i18n-skip>${esc(message)}</span></span>${icon('chevron-right')}</button>`;
  }

  return function openList(wanted = 1): void {
    let page = wanted;
    const view = begin({
      title: 'Поддръжка',
      refresh: () => void load(),
      body: `
        <p class="note">Твоите сигнали и отговорите на екипа. При пряка опасност се обади на 112.</p>
        <button class="btn btn-main" type="button" id="support-new">Нов сигнал</button>
        <div class="alert" hidden><p id="support-error" role="alert"></p><button class="btn btn-quiet" type="button" id="support-retry" hidden>Опитай отново</button></div>
        <div class="support-list" id="support-list" aria-live="polite"><p class="note">Зареждаме сигналите…</p></div>
        <nav class="support-pages" id="support-pages" hidden><button class="btn btn-quiet btn-small" type="button" id="support-prev">Предишни</button><span class="note" id="support-range"></span><button class="btn btn-quiet btn-small" type="button" id="support-next">Следващи</button></nav>`,
    });
    const list = view.part('support-list');
    // The painter remembers what it drew, so it belongs to this one list element, and later
    // changes to the list have to go through it.
    const paint = createPainter(list);

    async function load(): Promise<void> {
      const mine = ++newest;
      // False once the view is gone or a later load has begun, so a slow old answer can't
      // overwrite a newer one.
      const current = () => view.alive() && mine === newest;
      view.alert('');
      try {
        const query = new URLSearchParams({page: String(page), page_size: String(PAGE)});
        // Object turns null into an empty object, so an empty answer ends at the check of items
        // below.
        const answer = Object(await read(`${TICKETS}?${query}`));
        if (!current()) return;
        if (!Array.isArray(answer.items)) throw new Error('Списъкът със сигнали не е потвърден.');
        // The server may answer with another page than the one asked for; the range and the
        // buttons then follow the server.
        if (Number.isInteger(answer.page)) page = answer.page;
        fill(answer.items.filter((ticket: unknown) => isId(Object(ticket).id)));
        // A missing or unreadable total counts as 0, which hides the page buttons.
        paintPages(Number(answer.total) || 0);
      } catch (failure) {
        if (!current()) return;
        view.alert(messageOf(failure), true);
        paint(['<p class="note">Сигналите не са заредени.</p>']);
      }
    }

    function fill(tickets: TicketSummary[]): void {
      // Read before painting, since replaced rows lose the focus. If nothing was repainted, or no
      // ticket had the focus, there is nothing to restore.
      const focused = document.activeElement?.closest<HTMLElement>('[data-ticket]')?.dataset['ticket'];
      const none = '<p class="note">Още нямаш сигнали. Новият сигнал ще се появи тук с отговорите на екипа.</p>';
      if (!paint(tickets.length > 0 ? tickets.map(row) : [none]) || focused === undefined) return;
      for (const one of list.querySelectorAll<HTMLElement>('[data-ticket]')) {
        if (one.dataset['ticket'] === focused) one.focus({preventScroll: true});
      }
    }

    function paintPages(total: number): void {
      view.part('support-pages').hidden = total <= PAGE;
      view.part('support-range').textContent = `${rangeOf(page, total)} от ${total}`;
      view.part<HTMLButtonElement>('support-prev').disabled = page <= 1;
      // On page 3 of 45 tickets, 3 * 20 = 60 reaches past the end, so there is no next page.
      view.part<HTMLButtonElement>('support-next').disabled = page * PAGE >= total;
    }

    view.part('support-new').addEventListener('click', () => pages.compose());
    view.part('support-retry').addEventListener('click', () => void load());
    view.part('support-prev').addEventListener('click', () => openList(page - 1));
    view.part('support-next').addEventListener('click', () => openList(page + 1));
    // One listener on the list serves rows that are painted later, too.
    list.addEventListener('click', ({target}) => {
      const ticket = (target as Element).closest<HTMLElement>('[data-ticket]')?.dataset['ticket'];
      if (ticket !== undefined) pages.openTicket(ticket as Id);
    });
    void load();
  };
}

/**
 * Page 3 of 45 tickets gives 41–45: the start is 2 * 20 + 1, and the end stops at the total.
 */
const rangeOf = (page: number, total: number) =>
  total === 0 ? '0' : `${(page - 1) * PAGE + 1}–${Math.min(page * PAGE, total)}`;
