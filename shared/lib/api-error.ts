/** The server refused a request. The message is its own text and can be shown as it is. */
export class ApiError extends Error {
  override name = 'ApiError';
  readonly status: number;
  readonly code: string | undefined;

  constructor(status: number, body: unknown) {
    const {error, code} = (body ?? {}) as {error?: unknown; code?: unknown};
    super(typeof error === 'string' && error ? error : `Грешка ${status}`);
    this.status = status;
    this.code = typeof code === 'string' ? code : undefined;
  }
}
