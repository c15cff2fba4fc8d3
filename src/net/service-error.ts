/**
 * The failure of a request. When `isRefusal`, `message` is the service's reason, for the user; empty when it gave none.
 * `status` is 0 without an answer.
 */
export class ServiceError extends Error {
  override name = 'ServiceError';

  constructor(
    message: string,
    readonly status: number,
    readonly code?: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }

  /** True when the service itself refused: `cause` is its reply. Other errors (no network, gateway, time-out) may be temporary. */
  get isRefusal(): boolean {
    return this.code !== undefined;
  }
}
