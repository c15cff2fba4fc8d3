import { briefing } from '../assistant';
import { withLoaderBar } from '../core';

declare module '../core/app' {
  interface AppOperations {
    /** Brings what is known of people and topics up to date. `silent`: nobody is told that something is loading. `force`: also what was read a moment ago. */
    loadMemory(options?: { silent?: boolean; force?: boolean }): Promise<boolean>;
  }
}

/** False when not everything could be read. Whatever else the memory reads one day becomes a further step here. */
export async function loadMemory({ silent = false, force = false } = {}): Promise<boolean> {
  const affairs = briefing.refresh(force);
  return silent ? affairs : withLoaderBar('正在加载我的记忆', affairs);
}
