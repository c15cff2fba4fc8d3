import { dataOwner, loadItem, loadJson, saveItem, saveJson } from '../net';
import { UNKNOWN } from '../pipeline';

const RECONNECT = 'kx_pen_auto_reconnect_v1';
const MODELS = 'kx_pen_model_v1';
const GUIDES = 'kx_pen_first_guide_v1';
const OWNERS = 'kx_pen_owner_v1';
const MAKERS = 'kx_pen_makers_v1';
const WORDS = 'kx_pen_live_asr';
const SUBTITLES = 'kx_pen_trans_lang';

type ByAddress<Value> = { [address: string]: Value | undefined };

/** Choices that the device couldn't store: they hold for as long as the page lives. */
const unstored = new Map<string, string>();

const chosen = (key: string) => unstored.get(key) ?? loadItem(key);

function choose(key: string, value: string): void {
  if (saveItem(key, value)) unstored.delete(key);
  else unstored.set(key, value);
}

/** What the user has chosen for the recording card, and what is remembered of each card. */
export const settings = {
  reconnects: () => chosen(RECONNECT) !== '0',
  setReconnects: (on: boolean) => choose(RECONNECT, on ? '1' : '0'),

  /** Words appear while the card records. */
  liveWords: () => chosen(WORDS) !== '0',
  setLiveWords: (on: boolean) => choose(WORDS, on ? '1' : '0'),

  /** The language of the subtitles; "" for none. */
  subtitles: () => chosen(SUBTITLES) ?? '',
  setSubtitles: (language: string) => choose(SUBTITLES, language),

  /** The name under which a card was found first; the user may have given it another one since. */
  modelOf: (address = '') => loadJson<ByAddress<string>>(MODELS)?.[address] ?? '',
  rememberModel(address: string, name: string): void {
    if (name && !settings.modelOf(address)) saveJson(MODELS, { ...loadJson<ByAddress<string>>(MODELS), [address]: name });
  },

  /** Somebody else has used the card in this app, or nobody knows who has, and the user hasn't taken it over yet. */
  isOthers(address = ''): boolean {
    const owners = loadJson<ByAddress<string>>(OWNERS);
    // An earlier version made no notes: the card is its user's.
    return address !== '' && owners !== null && owners[address] !== dataOwner();
  },
  /** The user has chosen the card among those that were found. */
  begin(address: string): void {
    if (!loadJson<ByAddress<string>>(OWNERS)?.[address]) settings.setOwner(address);
  },
  setOwner: (address = '') => saveJson(OWNERS, { ...loadJson<ByAddress<string>>(OWNERS), [address]: dataOwner() }),

  /** What the card records from now on is the user's; of what waits on it, `left` stays with those who had the card before. */
  takeOver(address = '', left: string[]): void {
    const all = loadJson<ByAddress<ByAddress<string>>>(MAKERS);
    const before = loadJson<ByAddress<string>>(OWNERS)?.[address] ?? UNKNOWN;
    saveJson(MAKERS, { ...all, [address]: Object.fromEntries(left.map((name) => [name, all?.[address]?.[name] ?? before])) });
    settings.setOwner(address);
  },
  /** Those of the waiting files that somebody else has made. */
  othersAmong(address = '', waiting: string[]): string[] {
    if (settings.isOthers(address)) return waiting;
    const makers = loadJson<ByAddress<ByAddress<string>>>(MAKERS)?.[address];
    return waiting.filter((name) => makers?.[name] && makers[name] !== dataOwner());
  },

  guideSeen(address: string): boolean {
    try {
      return (JSON.parse(localStorage.getItem(GUIDES) ?? '{}') as ByAddress<number>)[address] === 1;
    } catch {
      // Whoever can't be remembered would be taught again each time.
      return true;
    }
  },
  markGuideSeen: (address: string) => saveJson(GUIDES, { ...loadJson<ByAddress<number>>(GUIDES), [address]: 1 }),
};
