import type { InjectedBridge } from '../../src/shell/types';

/** Audio files imported by a background worker. */
export const importer: InjectedBridge = {};
