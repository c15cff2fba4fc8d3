declare global {
  interface Window {
    /** The shell's product statistics; absent outside it. */
    kestroTrack?: (category: string, event: string, props: object) => void;
  }
}

export function track(category: string, event: string, props: object): void {
  try {
    window.kestroTrack?.(category, event, props);
  } catch {
    // statistics must never break anything
  }
}
