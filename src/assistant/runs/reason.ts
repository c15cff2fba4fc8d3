import { ServiceError } from '../../net';
import { StreamRefused } from '../../net/event-stream';

/** The reason of a failure, for the user. The service's messages are shown; those of the browser are in English. */
export function reasonOf(error: unknown, lostConnection = '网络异常'): string {
  if (error instanceof StreamRefused) return `run fail ${error.status}`;
  return error instanceof ServiceError && error.isRefusal ? error.message || '失败' : lostConnection;
}
