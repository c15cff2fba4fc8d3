import type { InjectedBridge, NativePlugins } from '../../src/shell/types';
import { updater } from './updater';

/** Notifications, network and calendar. Their effects are written to the console. */
export const system: InjectedBridge = {
  vibrate: async () => undefined,
  isNetworkAvailable: async () => ({ available: navigator.onLine }),
  addToCalendar: async (entry) => {
    console.info('shell calendar', entry);
    return { ok: true };
  },
  notifyResult: async (result) => console.info('shell notification', result),
};

const BACKUP = 'local-shell-backup';
const backup = () => caches.open(BACKUP);

export const systemPlugins: Partial<NativePlugins> = {
  // Stored outside of `localStorage`, like in the real shell: the backup survives when tests clear that.
  KestroNative: {
    ...updater,
    async setBackupItem({ key, value }) {
      await (await backup()).put(`/${key}`, new Response(value));
    },
    async getBackupBundle() {
      const store = await backup();
      const entryOf = async (request: Request) =>
        [new URL(request.url).pathname.slice(1), await (await store.match(request))!.text()];
      const entries = (await store.keys()).map(entryOf);
      return Object.fromEntries(await Promise.all(entries)) as { [key: string]: string };
    },
    async saveFile({ base64, filename, mime }) {
      const link = document.createElement('a');
      link.href = `data:${mime};base64,${base64}`;
      link.download = filename;
      link.click();
      return { path: filename };
    },
  },
  // The local service reads the phone number from the token.
  OneKey: {
    isAvailable: async () => ({ available: true }),
    login: async () => ({ token: '13900000000' }),
  },
  App: {
    addListener: (_event, handler) => window.addEventListener('keydown', (event) => event.key === 'F2' && handler()),
    minimizeApp: async () => console.info('shell: app moved to the background'),
    exitApp: async () => console.info('shell: app ended'),
  },
};
