import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Recording } from '../../src/core/records/recording';
import type { UserProfile } from '../../src/net/session/tokens';

/** A stored recording: the finished record, and the start of its processing. */
export interface StoredRecord {
  final: Recording;
  /** The start of the processing, in ms since the epoch; undefined for a finished record. */
  since?: number;
  /** For tests: the transcription never ends, or fails. */
  outcome?: 'stuck' | 'failed';
  generateSummary?: boolean;
}

export interface Account {
  user: UserProfile & { id: string; phone: string };
  password?: string;
  records: StoredRecord[];
  /** The data of the other families of calls, by name: notifications, exports, vocabulary… */
  shelves: { [name: string]: unknown };
}

interface Session {
  userId: string;
  access: string;
  accessUntil: number;
  refresh: string;
  /** The last pair of tokens. It stays valid for a minute: requests may be under way, and the reply with the new pair may be lost. */
  previous?: { access: string; refresh: string; until: number };
}

interface Data {
  accounts: { [id: string]: Account };
  sessions: Session[];
}

const GRACE_MS = 60_000;

let made = 0;
/** A new id as databases count them. Replies contain it as a number. */
export const newId = (): string => String(Date.now() + made++);

/** Keeps all data in memory, and also on disk when a folder is given. */
export class Store {
  private data: Data = { accounts: {}, sessions: [] };
  private readonly audio = new Map<string, { type: string; bytes: Buffer }>();
  private saving?: NodeJS.Timeout;

  constructor(private readonly folder?: string, readonly accessSeconds = 3600) {
    if (!folder) return;
    mkdirSync(folder, { recursive: true });
    if (existsSync(this.file)) this.data = JSON.parse(readFileSync(this.file, 'utf8')) as Data;
  }

  private get file() {
    return join(this.folder!, 'data.json');
  }

  /** Saves the data. Has to be called after each change. */
  changed(): void {
    if (!this.folder || this.saving) return;
    this.saving = setTimeout(() => {
      this.saving = undefined;
      writeFileSync(`${this.file}.new`, JSON.stringify(this.data));
      renameSync(`${this.file}.new`, this.file);
    }, 200);
  }

  account(phone: string): Account {
    const known = Object.values(this.data.accounts).find(({ user }) => user.phone === phone);
    if (known) return known;
    const id = newId();
    const account: Account = {
      user: { id, phone, display_name: `用户${phone.slice(-4)}`, is_anonymous: false, has_password: false, transcribe_lang: 'auto' },
      records: [],
      shelves: {},
    };
    this.data.accounts[id] = account;
    this.changed();
    return account;
  }

  remove(account: Account): void {
    delete this.data.accounts[account.user.id];
    this.endSessions(account.user.id);
  }

  startSession(account: Account) {
    const session: Session = { userId: account.user.id, ...this.newPair() };
    this.data.sessions.push(session);
    return this.replyFor(session);
  }

  /**
   * A refresh token that comes again within a minute gets the same session, because the first reply may be lost. Later, it
   * counts as stolen: all sessions of its user end.
   */
  refresh(token: string) {
    const session = this.data.sessions.find(({ refresh, previous }) => refresh === token || previous?.refresh === token);
    if (!session) return undefined;
    if (session.refresh === token) {
      session.previous = { access: session.access, refresh: session.refresh, until: Date.now() + GRACE_MS };
      Object.assign(session, this.newPair());
    } else if (session.previous!.until <= Date.now()) {
      this.endSessions(session.userId);
      return undefined;
    }
    return this.replyFor(session);
  }

  accountOf(access: string): Account | undefined {
    const now = Date.now();
    const isValid = ({ access: current, accessUntil, previous }: Session) =>
      accessUntil > now && (current === access || (previous?.access === access && previous.until > now));
    const session = this.data.sessions.find(isValid);
    return session && this.data.accounts[session.userId];
  }

  /** Expires the user's access tokens and used refresh tokens, as an hour would, but not the current refresh tokens. */
  expireAccess(phone: string): void {
    const { id } = this.account(phone).user;
    for (const session of this.data.sessions.filter(({ userId }) => userId === id)) {
      session.accessUntil = 0;
      if (session.previous) session.previous.until = 0;
    }
  }

  endSessions(userId: string): void {
    this.data.sessions = this.data.sessions.filter((session) => session.userId !== userId);
    this.changed();
  }

  saveAudio(recordId: string, type: string, bytes: Buffer): void {
    if (this.folder) writeFileSync(join(this.folder, `${recordId}.audio`), bytes);
    else this.audio.set(recordId, { type, bytes });
  }

  loadAudio(recordId: string): { type: string; bytes: Buffer } | undefined {
    const file = this.folder && join(this.folder, `${recordId}.audio`);
    if (file) return existsSync(file) ? { type: '', bytes: readFileSync(file) } : undefined;
    return this.audio.get(recordId);
  }

  private newPair() {
    const token = () => randomBytes(24).toString('base64url');
    return { access: token(), refresh: token(), accessUntil: Date.now() + this.accessSeconds * 1000 };
  }

  private replyFor(session: Session) {
    this.changed();
    return {
      access: session.access,
      access_exp_sec: Math.floor(session.accessUntil / 1000),
      refresh: session.refresh,
      refresh_exp_sec: Math.floor(Date.now() / 1000) + 30 * 86_400,
      user: this.data.accounts[session.userId]!.user,
    };
  }
}

/** The data of one family of calls in an account, created on first use. */
export function shelf<T>(account: Account, name: string, first: () => T): T {
  return (account.shelves[name] ??= first()) as T;
}
