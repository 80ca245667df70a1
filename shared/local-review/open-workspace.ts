import type {ApiClient, createApi} from '../lib/api-client.ts';
import type {SessionGrant, UserRecord} from '../records.ts';

/** What the desktop starter lends this page. */
export interface LocalReviewHost {
  context(): Promise<Workspace> | Workspace;
  login(): Promise<SessionGrant> | SessionGrant;
  complete(): unknown;
}

interface Workspace {
  scope: string;
  /** The account to be used. */
  id: string;
}

const WORKSPACES = new Map([
  ['passenger', {client: '/', role: 'passenger'}],
  ['driver', {client: '/driver/', role: 'driver'}],
  ['admin', {client: '/admin/', role: 'owner'}],
]);

const NOT_CONFIRMED = 'Акаунтът не е потвърден.';

/** Signs the reviewer in to one workspace and answers with the address of its client. */
export async function openWorkspace(
  host: LocalReviewHost | undefined,
  {create, say}: {create: typeof createApi; say(text: string): void},
): Promise<string> {
  if (!host) throw new Error('Отворете „Острел — трите приложения“ от локалния стартер.');
  const {scope, id} = (await host.context()) ?? {};
  const workspace = WORKSPACES.get(scope);
  if (!workspace || !id) throw new Error('Невалидно работно пространство.');

  const api = create(scope);
  api.onLogout = () => {}; // it would load this page again in the middle of the sign-in
  const isAccount = (user: Partial<UserRecord> | null | undefined) => user?.id === id && user.role === workspace.role;

  const known = api.user?.id === id && api.accessToken !== null;
  if (!(known && isAccount(await whoAmI(api).catch(() => null)))) {
    api.clearSession();
    const grant = await host.login();
    if (!isAccount(grant?.user) || !grant.access_token || !grant.refresh_token) throw new Error(NOT_CONFIRMED);
    api.saveSession(grant);
    if (!isAccount(await whoAmI(api))) {
      api.clearSession();
      throw new Error(NOT_CONFIRMED);
    }
  }
  say('Успешно вписване. Отваряме приложението…');
  await host.complete();
  return workspace.client;
}

const whoAmI = (api: ApiClient) => api.get<UserRecord>('/api/me');
