import {inTime} from '../../../shared/in-time.ts';
import {esc, icon} from '../../../shared/lib/page.ts';
import {page} from '../../../shared/page-scope.ts';
import type {Id, SavedPlace, UserRecord} from '../../../shared/records.ts';
import {
  afterHop,
  element,
  isVisible,
  messageOf,
  type ScreenId,
  show,
  toast,
  visibleScreen,
} from '../../page/library.ts';
import {accountFrom, type ReadAccount} from '../answers.ts';
import {ask, CHANGE_LIMIT} from '../ask.ts';
import {changeSavedPlaces, editFavorite, rememberSavedPlaces} from '../home/home-places.ts';
import {booking, passengerSession, passengerSessionCurrent, shell} from '../state.ts';
import {openAppearancePicker} from './appearance-picker.ts';
import {bindAccountPages, offerRetry} from './pages.ts';
import {signOut} from './sign-out.ts';

/* The passenger's own data: name and contact, and the addresses of home and work. */

const FIELDS = ['pr-first', 'pr-last', 'pr-email', 'pr-contact-phone'];
/** The ways on which an address of home or work is chosen: they lead back to the profile as it was left. */
const AROUND: (ScreenId | null)[] = ['s-profile', 's-dest', 's-pin'];

const PLACES = [
  {type: 'home', name: 'Дом', symbol: 'home', removal: 'Премахни адреса Дом'},
  {type: 'work', name: 'Работа', symbol: 'building', removal: 'Премахни адреса Работа'},
] as const;

const field = (id: string) => element<HTMLInputElement>(id);
const saveButton = () => element<HTMLButtonElement>('btn-save-profile');

let newestReading = 0;
/** As the server last said; a guest has a telephone for the driver and no e-mail. */
let guest = false;
/** Fields that hold what the passenger has typed and not saved. */
const typed = new Set<string>();
let saving = false;

export function openProfile(): Promise<void> {
  show('s-profile');
  if (shell.api.user) fillFields(shell.api.user);
  if (booking.savedPlaces.length > 0) paintPlaces();
  return readProfile();
}

/** Nothing can be saved before the account has been read. */
async function readProfile(): Promise<void> {
  const reading = ++newestReading;
  const current = passengerSession();
  const latest = () => current() && reading === newestReading;
  const trouble = element('profile-trouble');
  trouble.replaceChildren();
  saveButton().disabled = true;
  try {
    const account = await ask('GET', '/api/me', {read: accountFrom});
    if (latest()) fillProfile(account);
  } catch (failure) {
    if (!latest()) return;
    offerRetry(trouble, 'Данните не са заредени.', 'profile-retry', () => void readProfile());
    if (isVisible('s-profile')) toast(messageOf(failure), 'error');
  }
}

function fillProfile(account: ReadAccount): void {
  fillFields(account);
  rememberSavedPlaces(account.favorites);
  paintPlaces();
  saveButton().disabled = saving;
}

function fillFields({is_guest, first_name, last_name, email, contact_phone}: Partial<UserRecord>): void {
  guest = is_guest === true;
  const known = [first_name, last_name, email, contact_phone];
  for (const [at, id] of FIELDS.entries()) if (!typed.has(id)) field(id).value = known[at] ?? '';
  element('pr-email-field').hidden = guest;
  element('pr-guest-contact').hidden = !guest;
  element('profile-google-section').hidden = guest || 'OstrelIOSPassenger' in window;
}

/** Addresses that the server is being told to forget. */
const leaving = new Set<SavedPlace['type']>();
/** The place whose address is being chosen on other screens. */
let returnTo: SavedPlace['type'] | null = null;

function paintPlaces(): void {
  const list = element('profile-saved-places');
  const held = document.activeElement?.closest<HTMLElement>('#profile-saved-places [data-place]')?.dataset['place'];
  list.innerHTML = PLACES.map(({type, name, symbol, removal}) => {
    const saved = booking.savedPlaces.find(place => place.type === type);
    const remove = `<button class="icon-btn icon-plain" type="button" data-remove aria-label="${removal}" aria-busy="${leaving.has(type)}">${icon('x')}</button>`;
    return `<div class="saved-place" data-place="${type}">
      <button class="row" type="button" data-edit data-haptic>${icon(symbol)}<span><b>${name}</b><small${saved ? ' data-i18n-skip' : ''}>${esc(saved?.address ?? 'Добави адрес')}</small></span>${icon('chevron-right')}</button>
      ${saved ? remove : ''}</div>`;
  }).join('');
  for (const {type} of PLACES) {
    const part = (name: string) => list.querySelector<HTMLElement>(`[data-place="${type}"] > [data-${name}]`);
    part('edit')?.addEventListener('click', () => {
      returnTo = type;
      editFavorite(type);
    });
    part('remove')?.addEventListener('click', () => void removePlace(type));
    if (held === type) part('edit')?.focus({preventScroll: true});
  }
}

async function removePlace(type: SavedPlace['type']): Promise<void> {
  if (leaving.has(type)) return;
  const current = passengerSession();
  leaving.add(type);
  paintPlaces();
  try {
    await changeSavedPlaces(places => places.filter(place => place.type !== type));
  } catch (failure) {
    if (current()) toast(messageOf(failure), 'error');
  }
  leaving.delete(type);
  if (current()) paintPlaces();
}

async function saveProfile(): Promise<void> {
  const button = saveButton();
  if (button.disabled) return;
  button.disabled = saving = true;
  const current = passengerSession();
  const {api} = shell;
  const {user, sessionIdentity} = api;
  const reading = newestReading;
  const sent = new Map(FIELDS.map(id => [id, field(id).value]));
  const [first_name = '', last_name = '', email = '', contact_phone = ''] = sent.values();
  try {
    const saved = guest
      ? page.PassengerIdentity &&
        (await inTime(page.PassengerIdentity.saveGuestContact(api, {first_name, last_name, contact_phone})))
      : await ask('PATCH', '/api/me', {
          body: {first_name, last_name, email},
          limit: CHANGE_LIMIT,
          read: accountFrom,
        });
    if (!current()) return;
    if (!saved) throw new Error('Профилът не се запази. Опитай отново.');
    for (const [id, value] of sent) if (field(id).value === value) typed.delete(id);
    rememberSavedProfile(saved, user?.id ?? null, sessionIdentity);
    toast('Профилът е запазен.', 'success');
  } catch (failure) {
    if (current()) toast(messageOf(failure), 'error');
  } finally {
    button.disabled = saving = false;
    if (reading !== newestReading && current()) void readProfile(); // it was opened anew and may show the old name
  }
}

/** The drawer's name comes from the stored session, so a saved name has to reach it. */
function rememberSavedProfile(saved: UserRecord, owner: Id | null, session: string | null): void {
  const {api} = shell;
  const {user, accessToken, refreshToken} = api;
  if (!user || saved.id !== owner || !passengerSessionCurrent(owner, session)) return;

  const {first_name = user.first_name, last_name = user.last_name, email = user.email} = saved;
  const renamed = {...user, first_name, last_name, email};
  try {
    if (accessToken && refreshToken) {
      api.saveSession({access_token: accessToken, refresh_token: refreshToken, user: renamed}, {refresh: true});
    }
  } catch {
    // The server has the new name; this device shows it again after the next sign-in.
  }
  paintMenuName(renamed);
}

/** Writes the passenger's name into the drawer's heading. */
export function paintMenuName(user: UserRecord | null = shell.api.user): void {
  const {first_name: first, last_name: last} = user ?? {};
  element('menu-name').textContent = first ? [first, last].filter(Boolean).join(' ') : 'Профил';
}

/** The controls of the account pages and of the drawer's entries. */
export function bindAccount(): void {
  bindAccountPages();
  const controls = {
    'mi-profile': openProfile,
    'btn-save-profile': saveProfile,
    'mi-theme': openAppearancePicker,
    'mi-logout': () => signOut(),
  };
  for (const [id, press] of Object.entries(controls)) element(id).addEventListener('click', () => void press());
  element('profile-form').addEventListener('submit', event => event.preventDefault()); // its button has been pressed

  for (const id of FIELDS) field(id).addEventListener('input', () => typed.add(id));
  document.addEventListener('screenchange', () => {
    if (!AROUND.includes(visibleScreen())) typed.clear();
    if (!isVisible('s-profile')) return;
    const place = `[data-place="${returnTo}"] > [data-edit]`;
    returnTo = null;
    afterHop(() => document.querySelector<HTMLElement>(place)?.focus());
  });
  window.addEventListener('storage', ({key}) => {
    if (key !== 'kx_passenger_user' || !passengerSessionCurrent()) return;
    paintMenuName(); // saved in another tab
    if (isVisible('s-profile')) void readProfile();
  });
}
