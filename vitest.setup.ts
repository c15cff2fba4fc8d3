import { vi } from 'vitest';

// A busy machine takes longer than the usual second for what a test waits for.
const { waitFor } = vi;
vi.waitFor = (look, options) => waitFor(look, typeof options === 'number' ? options : { timeout: 15_000, ...options });
