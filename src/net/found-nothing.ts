import type { ServiceError } from './service-error';

/** For `catch`: a refusal with status 200 means that the service has found nothing. Throws any other failure again. */
export function foundNothing(error: ServiceError): { [field: string]: undefined } {
  if (error.status === 200) return {};
  throw error;
}
