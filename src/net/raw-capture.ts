import { plugin } from '../shell';

/** The shell keeps the raw-capture switch too; recording reads it from local storage. */
export async function restoreRawCapture(): Promise<void> {
  try {
    if (localStorage.getItem('kx_raw_capture') !== null) return;
    const value = (await plugin('KestroNative').ask('getRawCapture'))?.value;
    if (value === '0' || value === '1') localStorage.setItem('kx_raw_capture', value);
  } catch {
    // the switch stays unset
  }
}
