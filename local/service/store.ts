import { randomBytes, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Recording } from '../../src/core/records/recording';
import type { UserProfile } from '../../src/net/session/tokens';

/** A recording as the service keeps it: what it will say once finished, and when the work on it began. */
export interface StoredRecord {
  final: Recording;
  /** Start of the processing in ms; undefined for a record that is finished for good. */
  since?: number;
  /** Stays in transcription, or fails there: for trying out such states. */
  outcome?: 'stuck' | 'failed';
  generateSummary?: boolean;
}

export interface Account {
  user: UserProfile & { id: string; phone: string };
  password?: string;
  records: StoredRecord[];
  /** Everything else, a list or an object a family: notifications, todos, vocabulary… */
  shelves: { [name: string]: unknown };
}

interface Session {
  userId: string;
  access: string;
  accessUntil: number;
  refresh: string;
  /** The pair before the last refresh; it works a little longer for requests already under way. */
  previous?: { access: string; refresh: string; until: number };
}

interface Data {
  accounts: { [id: string]: Account };
  sessions: Session[];
}

const GRACE_MS = 60_000;

/** Keeps everything in memory and, given a folder, on disk too. */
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

  /** To be called after a change. */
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
    const id = randomUUID();
    const account: Account = {
      user: { id, phone, display_name: `用户${phone.slice(-4)}`, is_anonymous: false, has_password: false, transcribe_lang: 'auto' },
      records: [],
      shelves: {},
    };
    this.data.accounts[id] = account;
    this.changed();
    return account;
  }

  byId(id: string): Account | undefined {
    return this.data.accounts[id];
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

  /** A refresh token that was already used ends every session of its user: it may have been stolen. */
  refresh(token: string) {
    const session = this.data.sessions.find(({ refresh }) => refresh === token);
    if (session) {
      session.previous = { access: session.access, refresh: session.refresh, until: Date.now() + GRACE_MS };
      Object.assign(session, this.newPair());
      return this.replyFor(session);
    }
    const replayed = this.data.sessions.find(({ previous }) => previous?.refresh === token);
    if (replayed) this.endSessions(replayed.userId);
    return undefined;
  }

  accountOf(access: string): Account | undefined {
    const now = Date.now();
    const session = this.data.sessions.find(
      (one) => (one.access === access && one.accessUntil > now) || (one.previous?.access === access && one.previous.until > now && one.accessUntil > now),
    );
    return session && this.data.accounts[session.userId];
  }

  /** Makes every access token of the user count as expired; the refresh tokens go on working. */
  expireAccess(phone: string): void {
    const { id } = this.account(phone).user;
    for (const session of this.data.sessions) if (session.userId === id) session.accessUntil = 0;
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

/** One family's own data of an account, made on first use. */
export function shelf<T>(account: Account, name: string, first: () => T): T {
  return (account.shelves[name] ??= first()) as T;
}
