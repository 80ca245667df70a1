/*
 * Gives drivers and dispatchers the list of operation reasons, and dispatchers the cost centres of
 * a passenger's employer. Every route first goes through the same check, which compares the
 * session's role with the route's and hands back the query fields that the paging then reads. The
 * reasons are built once, when the module loads, while the employer is looked up anew for each
 * request.
 */
import type {FastifyInstance, FastifyRequest} from 'fastify';
import type {AppRole, CostCenterOptions, OperationReason, OperationReasonPage} from '../shared/records.ts';
import {Fields, pageOf} from './fields.ts';
import type {Accounts} from './identity/accounts.ts';
import type {Sessions} from './identity/sessions.ts';
import {Refusal} from './refusal.ts';

/**
 * The spread comes last, so what is given in `asks` replaces the two false defaults.
 */
const reason = (id: string, label: string, asks: Partial<OperationReason> = {}): OperationReason => ({
  id,
  version: 1,
  label,
  note_required: false,
  confirmation_required: false,
  ...asks,
});

/** One that asks for nothing, one for each thing that a reason can ask for, and enough for a second page. */
const REASONS = [
  reason('passenger_absent', 'Пътникът не е на адреса'),
  reason('vehicle_fault', 'Повреда на автомобила', {confirmation_required: true}),
  reason('other', 'Друго', {note_required: true}),
  ...Array.from({length: 20}, (_, index) => reason(`street_${index + 1}`, `Затворена улица в район ${index + 1}`)),
];

/** What the driver's and the dispatcher's clients ask for through the controls that they share with this one. */
export function registerStaff(server: FastifyInstance, accounts: Accounts, sessions: Sessions): void {
  // Roles must be equal, none includes another: a dispatcher gets 403 on the driver's path.
  function admit(request: FastifyRequest, role: AppRole): Fields {
    if (sessions.require(request).role !== role) throw new Refusal(403, 'Нямаш достъп до това действие.');
    return new Fields(request.query);
  }

  for (const [path, role] of [
    ['/api/admin/dispatch/operation-reasons', 'dispatcher'],
    ['/api/driver/operation-reasons', 'driver'],
  ] as const) {
    server.get(path, async (request): Promise<OperationReasonPage> => pageOf(REASONS, admit(request, role)));
  }

  server.get('/api/admin/corporate/cost-center-options', async (request): Promise<CostCenterOptions> => {
    const query = admit(request, 'dispatcher');
    const employer = accounts.get(query.text('passenger_id'))?.employer;
    const selected = query.text('selected_id');
    // Without a selected id all centres stay; with one, just that centre, or none if the employer
    // lacks it. An unknown passenger or one without an employer gets an empty list with null names
    // and not an error.
    const centers = (employer?.centers ?? []).filter(({id}) => !selected || id === selected);
    return {
      corporate_account_id: employer?.id ?? null,
      company_active: Boolean(employer),
      company_name: employer?.name ?? null,
      ...pageOf(centers, query),
    };
  });
}
