import type { InjectedBridge } from '../../src/shell/types';

/** Native recording and its upload. */
export const recorder: InjectedBridge = {};
