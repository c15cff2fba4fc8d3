/*
 * Switches a recording's pin on the server and reports the outcome; only success reloads the list.
 */
import { App, toast } from '../../core';
import { API, send } from '../../net';

export async function togglePin(id: string): Promise<void> {
  try {
    const { pinned } = await send<{ pinned?: boolean }>('POST', API.recordPin(id));
    toast(pinned ? '📌 已置顶' : '已取消置顶');
  } catch {
    toast('置顶失败');
    return;
  }
  await App.loadList().catch(() => undefined);
}
