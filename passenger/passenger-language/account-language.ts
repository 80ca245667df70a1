import type {ApiClient} from '../../shared/lib/api-client.ts';

export type Language = 'bg' | 'en';

const PREFERENCE = '/api/auth/passenger/preferences/language';

interface AccountLanguageOptions {
  api(): ApiClient | undefined;
  /** What is chosen on this device. */
  language(): Language;
  /** The choice made on this device has not reached an account yet. */
  pending: {get(): boolean; clear(): void};
  /** Takes over the account's language. */
  adopt(language: Language): void;
}

/**
 * Keeps the device's language and the passenger's account in step: a choice made here wins until an account has saved
 * it, otherwise the account's does. The newest run decides; older ones end without effect.
 */
export function createAccountLanguage({api, language, pending, adopt}: AccountLanguageOptions) {
  let synced: string | null = null;
  let newest = 0;
  let writes: Promise<unknown> = Promise.resolve();

  async function run(client: ApiClient, force: boolean): Promise<void> {
    if (client.user?.role !== 'passenger' || !client.accessToken) return;
    const session = client.sessionIdentity;
    if (!force && session === synced) return;
    const mine = ++newest;
    const current = () => mine === newest && client.sessionIdentity === session;

    if (pending.get()) {
      const choice = language();
      const write = writes.then(async () => {
        if (!current()) return;
        await client.request('PUT', PREFERENCE, {language: choice});
        if (current() && language() === choice) pending.clear();
      });
      writes = write.catch(() => undefined); // the next write goes out whatever became of this one
      await write;
    } else {
      const answer = await client.get<{language?: unknown}>(PREFERENCE);
      if (!answer) return;
      if (current() && (answer.language === 'en' || answer.language === 'bg')) adopt(answer.language);
    }
    if (current()) synced = session;
  }

  /** Asks once per session unless forced. A failure leaves everything as it is for the next start or choice. */
  return async function sync(force = false): Promise<void> {
    try {
      const client = api();
      if (client) await run(client, force);
    } catch {
      // the device's language stays; a pending choice stays pending
    }
  };
}
