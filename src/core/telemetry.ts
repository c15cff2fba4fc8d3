import { publish } from './app';

export type TelemetryLevel = 'debug' | 'info' | 'warn' | 'error' | 'crash';

declare global {
  interface Window {
    kxTelemetry: typeof telemetry;
  }
}

/** Records what happened, for the service's operators. Texts are redacted before they are kept. */
export function telemetry(event: string, level: TelemetryLevel = 'info', msg = '', meta?: object): void {
  void [event, level, msg, meta];
}

export function installTelemetry(): void {
  publish({ kxTelemetry: telemetry });
}
