import { ServiceError } from '../../net';
import { StreamRefused } from '../../net/event-stream';

/** Why something failed, in words for the user: the service's own are fit for them, but the browser words a lost connection in English. */
export function reasonOf(error: unknown, lostConnection = '网络异常'): string {
  if (error instanceof StreamRefused) return `run fail ${error.status}`;
  return error instanceof ServiceError && error.isRefusal ? error.message || '失败' : lostConnection;
}
