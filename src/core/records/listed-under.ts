import { App } from '../app';
import type { Recording } from './recording';

/**
 * The recording that the service has made of an upload with this key, as far as it is listed. Where that still waits, only
 * the answer was lost: sent again, one that the user has deleted meanwhile would come back.
 */
export const listedUnder = (key: string): Recording | undefined => App.records.find(({ metadata }) => key && metadata?.client_ref === key);
