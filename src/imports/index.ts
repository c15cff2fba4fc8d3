import type { ImportTaskView } from '../pipeline';

/** Audio files on their way to becoming recordings, in the page or in the shell. */
export const imports = {
  tasks: (): ImportTaskView[] => [],
  /** Lets the user choose files. */
  pick(_source: string): void {},
  act: async (_tid: string, _action: 'retry' | 'reselect' | 'remove'): Promise<void> => undefined,
};
