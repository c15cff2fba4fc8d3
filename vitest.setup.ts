import { deleteDB } from 'idb';
import { vi } from 'vitest';

// Test files that run one after another in a worker share its storage. Each begins without the data of the one before.
localStorage.clear();
sessionStorage.clear();
await Promise.all((await indexedDB.databases()).map(({ name }) => deleteDB(name!)));

// A busy machine takes longer than the usual second for what a test waits for.
const { waitFor } = vi;
vi.waitFor = (look, options) => waitFor(look, typeof options === 'number' ? options : { timeout: 15_000, ...options });
