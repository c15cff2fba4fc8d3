import { toast } from '../ui/toast';
import type { ErrorKind } from './error-kinds';

export interface ShowErrorOptions {
  primaryLabel?: string;
  /** What was kept safe; false when nothing was. */
  preserved?: string | false;
  subOverride?: string;
  secondary?: false;
  onPrimary?: () => void;
  onClose?: () => void;
  /** For telemetry; never shown. */
  detail?: string;
}

/** Tells the user of a failure that needs them. What the background can still mend is told with a toast. */
export function showError(kind: ErrorKind, options: ShowErrorOptions = {}): void {
  toast(options.subOverride ?? kind);
}
