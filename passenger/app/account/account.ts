import {esc, icon} from '../../../shared/lib/page.ts';
import {page} from '../../../shared/page-scope.ts';
import type {Id, SavedPlace, UserRecord} from '../../../shared/records.ts';
import {accountFrom, type ReadAccount} from '../answers.ts';
import {ask, CHANGE_LIMIT, inTime} from '../ask.ts';
import {changeSavedPlaces, editFavorite, rememberSavedPlaces} from '../home/home-places.ts';
import {element, messageOf, show, toast} from '../library.ts';
import {booking, passengerSession, passengerSessionCurrent, shell} from '../state.ts';
import {openAppearancePicker} from './appearance-picker.ts';
import {signOut} from './sign-out.ts';

/* The passenger's own data: name and contact, and the addresses of home and work. */

const PLACES = [
  {type: 'home', name: 'Дом', symbol: 'home', removal: 'Премахни адреса Дом'},
  {type: 'work', name: 'Работа', symbol: 'building', removal: 'Премахни адреса Работа'},
] as const;

const field = (id: string) => element<HTMLInputElement>(id);
const saveButton = () => element<HTMLButtonElement>('btn-save-profile');

let newestOpening = 0;

/** Shows the profile page and fills it. Nothing can be saved before the account has been read. */
export async function openProfile(): Promise<void> {
  const opening = ++newestOpening;
  const current = passengerSession();
  const latest = () => current() && opening === newestOpening;
  show('s-profile');
  saveButton().disabled = true;
  try {
    const account = await ask('GET', '/api/me', {read: accountFrom});
    if (latest()) fillProfile(account);
  } catch (failure) {
    if (latest()) toast(messageOf(failure), 'error');
  }
}

function fillProfile(account: ReadAccount): void {
  const guest = account.is_guest === true;
  field('pr-first').value = account.first_name ?? '';
  field('pr-last').value = account.last_name ?? '';
  field('pr-email').value = account.email ?? '';
  field('pr-contact-phone').value = account.contact_phone ?? '';
  element('pr-email-field').hidden = guest;
  element('pr-guest-contact').hidden = !guest;
  element('profile-google-section').hidden = guest || 'OstrelIOSPassenger' in window;
  rememberSavedPlaces(account.favorites);
  paintPlaces();
  saveButton().disabled = false;
}

function paintPlaces(): void {
  const list = element('profile-saved-places');
  list.innerHTML = PLACES.map(({type, name, symbol, removal}) => {
    const saved = booking.savedPlaces.find(place => place.type === type);
    const remove = `<button class="icon-btn icon-plain" type="button" data-remove="${type}" aria-label="${removal}">${icon('x')}</button>`;
    return `<div class="saved-place">
      <button class="row" type="button" data-edit="${type}" data-haptic>${icon(symbol)}<span><b>${name}</b><small${saved ? ' data-i18n-skip' : ''}>${esc(saved?.address ?? 'Добави адрес')}</small></span>${icon('chevron-right')}</button>
      ${saved ? remove : ''}</div>`;
  }).join('');
  for (const {type} of PLACES) {
    list.querySelector(`[data-edit="${type}"]`)?.addEventListener('click', () => editFavorite(type));
    list.querySelector(`[data-remove="${type}"]`)?.addEventListener('click', () => void removePlace(type));
  }
}

async function removePlace(type: SavedPlace['type']): Promise<void> {
  const current = passengerSession();
  try {
    await changeSavedPlaces(places => places.filter(place => place.type !== type));
    if (current()) paintPlaces();
  } catch (failure) {
    if (current()) toast(messageOf(failure), 'error');
  }
}

async function saveProfile(): Promise<void> {
  const button = saveButton();
  if (button.disabled) return;
  button.disabled = true;
  const current = passengerSession();
  const {api} = shell;
  const {user, sessionIdentity} = api;
  const name = {first_name: field('pr-first').value, last_name: field('pr-last').value};
  try {
    const contact = {...name, contact_phone: field('pr-contact-phone').value};
    const saved = user?.is_guest
      ? page.PassengerIdentity && (await inTime(page.PassengerIdentity.saveGuestContact(api, contact)))
      : await ask('PATCH', '/api/me', {
          body: {...name, email: field('pr-email').value},
          limit: CHANGE_LIMIT,
          read: accountFrom,
        });
    if (!current()) return;
    if (!saved) throw new Error('Профилът не се запази. Опитай отново.');
    rememberSavedProfile(saved, user?.id ?? null, sessionIdentity);
    toast('Профилът е запазен.', 'success');
  } catch (failure) {
    if (current()) toast(messageOf(failure), 'error');
  } finally {
    button.disabled = false;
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
  element('profile-delete-request').hidden = !shell.support;
  const controls = {
    'mi-profile': openProfile,
    'btn-save-profile': saveProfile,
    'mi-theme': openAppearancePicker,
    'mi-logout': () => signOut(),
  };
  for (const [id, press] of Object.entries(controls)) element(id).addEventListener('click', () => void press());
}
