export interface SocketMessage {
  type?: string;
  [field: string]: unknown;
}

export interface LostConnection {
  /** The socket's close code; "constructor" when there was no socket to close. */
  code: number | 'constructor';
  /** Number of failed attempts in a row, and the pause before the next one. */
  attempt: number;
  delayMs: number;
}

export interface LiveSocketOptions {
  /** Called for each attempt, because the address carries the current token. */
  address(): Promise<string>;
  onOpen?(): void;
  /** The connection failed; its loss is reported next. */
  onError?(): void;
  /** Called for JSON messages only. */
  onMessage(message: SocketMessage): void;
  /** The connection was lost; the socket connects again after `delayMs`. */
  onLost?(lost: LostConnection): void;
  retryDelay?(attempt: number): number;
}

/** 0.8 s at first, then longer, at most 10 s. There is no last attempt: a service may take long to restart. */
export function growingDelay(attempt: number): number {
  return Math.min(10_000, Math.round(800 * 1.6 ** Math.min(attempt - 1, 6)));
}

/** Time limit for opening. An attempt begun without reception may hang for minutes, while a new one gets through. */
const OPENING_MS = 15_000;
const GOODBYE_MS = 2000;
/**
 * A connection counts as dead when nothing has left the device for so long. Browsers may need 15 minutes to report it;
 * many seconds without progress are normal on a slow line.
 */
const STUCK_MS = 60_000;

/** A WebSocket that reconnects after each loss until it is closed or its signal aborts. */
export class LiveSocket {
  private socket: WebSocket | null = null;
  private attempts = 0;
  private retry: ReturnType<typeof setTimeout> | undefined;
  private ended = false;
  /** Buffered bytes at the last check, and the time of the last progress. */
  private waiting = 0;
  private movedAt = 0;

  constructor(private readonly options: LiveSocketOptions, signal: AbortSignal) {
    signal.addEventListener('abort', () => this.close(), { once: true });
    addEventListener('offline', () => this.cut(), { signal });
    if (signal.aborted) this.ended = true;
    else void this.connect();
  }

  /** "waiting": between two attempts; "ended": closed for good. */
  get state(): 'connecting' | 'open' | 'waiting' | 'ended' {
    if (this.ended) return 'ended';
    if (this.retry !== undefined) return 'waiting';
    return this.socket?.readyState === WebSocket.OPEN ? 'open' : 'connecting';
  }

  /** Sends only while connected; nothing is queued. */
  send(data: string | ArrayBufferView<ArrayBuffer>): boolean {
    this.cutIfStuck();
    if (this.state !== 'open') return false;
    this.socket!.send(data);
    this.waiting = this.socket!.bufferedAmount;
    return true;
  }

  /** Closes a dead connection. Called with each message. */
  cutIfStuck(): void {
    const waiting = this.socket?.bufferedAmount ?? 0;
    if (waiting === 0 || waiting < this.waiting) this.movedAt = Date.now();
    else if (Date.now() - this.movedAt > STUCK_MS) this.cut();
    this.waiting = waiting;
  }

  /** Sent data is still waiting in the device's buffer. */
  get isBehind(): boolean {
    return (this.socket?.bufferedAmount ?? 0) > 0;
  }

  /** Call it when the service has answered: after the next loss, the pauses begin short again. */
  proven(): void {
    this.attempts = 0;
  }

  /** Reconnects at once, unless a connection is just being opened. */
  renew(): void {
    if (this.state === 'open') this.cut();
    if (this.state !== 'waiting') return;
    clearTimeout(this.retry);
    void this.connect();
  }

  close(): void {
    this.ended = true;
    clearTimeout(this.retry);
    const socket = this.socket;
    this.socket = null;
    socket?.close();
  }

  /** Starts the closing handshake, which shows whether everything sent has arrived. Without a reply, the connection counts as lost. */
  hangUp(): void {
    const { socket } = this;
    socket?.close();
    setTimeout(() => this.socket === socket && this.cut(), GOODBYE_MS);
  }

  /** Drops a dead connection and schedules the next attempt. */
  cut(): void {
    const socket = this.socket;
    if (!socket) return;
    this.lost(1006);
    socket.close();
  }

  private async connect(): Promise<void> {
    this.retry = undefined;
    let socket: WebSocket;
    try {
      const address = await this.options.address();
      if (this.ended) return;
      socket = new WebSocket(address);
    } catch {
      return this.lost('constructor');
    }
    this.socket = socket;
    socket.binaryType = 'arraybuffer';
    const hanging = setTimeout(() => socket.close(), OPENING_MS);
    socket.onopen = () => {
      clearTimeout(hanging);
      if (this.socket === socket) this.options.onOpen?.();
    };
    socket.onmessage = ({ data }: MessageEvent<unknown>) => {
      const message = this.socket === socket ? parse(data) : null;
      if (message) this.options.onMessage(message);
    };
    socket.onerror = () => this.socket === socket && this.options.onError?.();
    socket.onclose = ({ code }) => {
      clearTimeout(hanging);
      if (this.socket === socket) this.lost(code);
    };
  }

  private lost(code: number | 'constructor'): void {
    this.socket = null;
    if (this.ended) return;
    const attempt = ++this.attempts;
    const delayMs = (this.options.retryDelay ?? growingDelay)(attempt);
    this.retry = setTimeout(() => void this.connect(), delayMs);
    this.options.onLost?.({ code, attempt, delayMs });
  }
}

function parse(data: unknown): SocketMessage | null {
  try {
    const message = JSON.parse(String(data)) as SocketMessage | null;
    return typeof message === 'object' ? message : null;
  } catch {
    return null;
  }
}
