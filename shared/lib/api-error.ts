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

/** Works for failures that another of the page's scripts made, where `instanceof` does not. */
export function isApiError(failure: unknown): failure is ApiError {
  return failure instanceof Error && 'status' in failure && typeof failure.status === 'number';
}
