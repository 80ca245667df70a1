/*
 * Serves the sample terms and privacy texts, each under a path built from its kind and id. LEGAL
 * is exported with those paths, so other code can refer to a document without repeating its
 * address.
 */
import type {FastifyInstance} from 'fastify';
import type {LegalDocument} from '../../shared/records.ts';
import {Refusal} from '../refusal.ts';

const document = (kind: LegalDocument['kind'], id: string, text: string) => ({
  kind,
  version: '2026-01',
  path: `/api/public/auth/legal/${kind}/${id}`,
  text,
});

export const LEGAL = {
  terms: document(
    'terms',
    '3b0f6c1e-52f4-4c6a-9a57-6f1d0c2b7e41',
    `Това е примерен текст на общите условия за работа на клиента с местната услуга.

1. Поръчката се приема, когато шофьор я потвърди.
2. Цената се определя от таксиметровия апарат. Прогнозата преди поръчката е ориентировъчна.
3. Поръчката може да бъде отменена по всяко време преди качването.`,
  ),
  privacy: document(
    'privacy',
    '8d2a4f70-1c9b-4e35-b6d8-05e7a9c3f612',
    `Това е примерен текст за поверителността за работа на клиента с местната услуга.

Въведеното остава само в паметта на тази услуга и се забравя, когато тя спре.`,
  ),
};

export function registerLegal(server: FastifyInstance): void {
  // Path is split off for the route and does not appear in the answer, which holds kind, version
  // and text.
  for (const {path, ...answer} of Object.values(LEGAL)) server.get(path, async (): Promise<LegalDocument> => answer);
  // Fastify prefers an exact route to a wildcard, so this catches only paths that match no
  // document.
  server.get('/api/public/auth/legal/*', async () => {
    throw new Refusal(404, 'Документът не е намерен.');
  });
}
