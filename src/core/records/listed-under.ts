import { within } from '../../net';
import { App } from '../app';
import type { Recording } from './recording';

/**
 * The listed recording that was uploaded with this key. If there is one while the upload still waits, only the reply was
 * lost: uploading again would bring back a recording that the user has deleted since.
 */
export const listedUnder = (key: string): Recording | undefined => App.records.find(({ metadata }) => key && metadata?.client_ref === key);

const LONGEST_READ_MS = 10_000;

/** Reads the list, for `listedUnder` to tell whether an upload has arrived that would be repeated. Never rejects. */
export const lookForArrived = (): Promise<void> => within(LONGEST_READ_MS, App.loadList({ silent: true })).catch(() => undefined);
