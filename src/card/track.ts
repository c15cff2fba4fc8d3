/*
 * Passes events to the shared counter with 'pen' as first argument.
 */
import { track as count } from '../core/telemetry/track';

export const track = (event: string, props: object = {}) => count('pen', event, props);
