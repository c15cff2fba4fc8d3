import { openDB } from 'idb';
import type { InjectedBridge, NativePlugins } from '../../src/shell/types';
import { updater } from './updater';

/** Notifications, network and calendar. Their effects are written to the console. */
export const system: InjectedBridge = {
  vibrate: () => undefined,
  startRecordingKeepAlive: () => undefined,
  updateRecordingKeepAlive: () => undefined,
  stopRecordingKeepAlive: () => undefined,
  isNetworkAvailable: () => ({ available: navigator.onLine }),
  addToCalendar: (entry) => {
    console.info('shell calendar', entry);
    return { ok: true };
  },
  notifyResult: (result) => console.info('shell notification', result),
};

// Kept when the page clears `localStorage`, like in the real shell. Playwright deletes databases after each test, but not the
// cache storage: there, the sign-out of one test would end the session of the next.
const backup = openDB<{ items: { key: string; value: string } }>('local-shell-backup', 1, {
  upgrade: (db) => void db.createObjectStore('items'),
});

export const systemPlugins: Partial<NativePlugins> = {
  KestroNative: {
    ...updater,
    async setBackupItem({ key, value }) {
      await (await backup).put('items', value, key);
    },
    async getBackupBundle() {
      const store = (await backup).transaction('items').store;
      const [keys, values] = await Promise.all([store.getAllKeys(), store.getAll()]);
      return Object.fromEntries(keys.map((key, place) => [key, values[place]!]));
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
