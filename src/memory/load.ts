import { briefing } from '../assistant';
import { withLoaderBar } from '../core';

declare module '../core/app' {
  interface AppOperations {
    /**
     * Updates the known people and topics. `silent`: without a sign of loading. `force`: even if they were read a moment ago.
     */
    loadMemory(options?: { silent?: boolean; force?: boolean }): Promise<boolean>;
  }
}

/** False if some data couldn't be read. */
export async function loadMemory({ silent = false, force = false } = {}): Promise<boolean> {
  const affairs = briefing.refresh(force);
  return silent ? affairs : withLoaderBar('正在加载我的记忆', affairs);
}
