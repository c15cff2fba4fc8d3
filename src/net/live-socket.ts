export interface SocketMessage {
  type?: string;
  [field: string]: unknown;
}

export interface LostConnection {
  /** The socket's close code; "constructor" when there was no socket to close. */
  code: number | 'constructor';
  /** How many attempts in a row this makes, and how long the next one waits. */
  attempt: number;
  delayMs: number;
}

export interface LiveSocketOptions {
  /** Asked anew at each attempt, so that a token renewed meanwhile is used. */
  address(): Promise<string>;
  onOpen?(): void;
  /** The connection failed; its loss is reported next. */
  onError?(): void;
  /** A JSON message; anything else is ignored. */
  onMessage(message: SocketMessage): void;
  /** The connection ended without being asked to; the next attempt follows by itself. */
  onLost?(lost: LostConnection): void;
  retryDelay?(attempt: number): number;
}

/** 0.8 s at first, then longer, at most 10 s. There is no last attempt: a service may take long to restart. */
export function growingDelay(attempt: number): number {
  return Math.min(10_000, Math.round(800 * 1.6 ** Math.min(attempt - 1, 6)));
}

/** In a dead zone an attempt may hang for minutes after the network is back; a new one gets through. */
const OPENING_MS = 15_000;
const GOODBYE_MS = 2000;
/** A browser may take a quarter of an hour to tell that a line is dead. On a narrow one it is normal that nothing moves for many seconds. */
const STUCK_MS = 60_000;

/** A socket that connects again whenever it is cut off, until it is finished or its signal aborts. */
export class LiveSocket {
  private socket: WebSocket | null = null;
  private attempts = 0;
  private retry: ReturnType<typeof setTimeout> | undefined;
  private ended = false;
  /** What hadn't left the device at the last look, and when something last did. */
  private waiting = 0;
  private movedAt = 0;

  constructor(private readonly options: LiveSocketOptions, signal: AbortSignal) {
    signal.addEventListener('abort', () => this.close(), { once: true });
    addEventListener('offline', () => this.cut(), { signal });
    if (signal.aborted) this.ended = true;
    else void this.connect();
  }

  /** "waiting" for the next attempt, or ended for good. */
  get state(): 'connecting' | 'open' | 'waiting' | 'ended' {
    if (this.ended) return 'ended';
    if (this.retry !== undefined) return 'waiting';
    return this.socket?.readyState === WebSocket.OPEN ? 'open' : 'connecting';
  }

  /** Sends at once or not at all. */
  send(data: string | ArrayBufferView<ArrayBuffer>): boolean {
    this.cutIfStuck();
    if (this.state !== 'open') return false;
    this.socket!.send(data);
    this.waiting = this.socket!.bufferedAmount;
    return true;
  }

  /** It is dead if nothing leaves the device for long. Each message looks for itself. */
  cutIfStuck(): void {
    const waiting = this.socket?.bufferedAmount ?? 0;
    if (waiting === 0 || waiting < this.waiting) this.movedAt = Date.now();
    else if (Date.now() - this.movedAt > STUCK_MS) this.cut();
    this.waiting = waiting;
  }

  /** Something that was sent hasn't left the device yet. */
  get isBehind(): boolean {
    return (this.socket?.bufferedAmount ?? 0) > 0;
  }

  /** The service does its work: the next attempt after a cut comes quickly again. */
  proven(): void {
    this.attempts = 0;
  }

  /** Takes another line at once, unless one is just being opened. */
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

  /** Ends it, and finds out whether all that was sent has arrived: the other side says goodbye then. A line that stays silent is cut. */
  hangUp(): void {
    const { socket } = this;
    socket?.close();
    setTimeout(() => this.socket === socket && this.cut(), GOODBYE_MS);
  }

  /** The line is dead, and another one is tried. */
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
