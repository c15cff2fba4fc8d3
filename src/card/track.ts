declare global {
  interface Window {
    /** Usage counting, where a deployment has it. */
    kestroTrack?: (category: string, event: string, props: object) => void;
  }
}

export function track(event: string, props: object = {}): void {
  try {
    window.kestroTrack?.('pen', event, props);
  } catch {
    // nobody waits for it
  }
}
