import { dataOwner, loadItem, loadJson, saveItem, saveJson } from '../net';
import { UNKNOWN } from '../pipeline';

const RECONNECT = 'kx_pen_auto_reconnect_v1';
const MODELS = 'kx_pen_model_v1';
const GUIDES = 'kx_pen_first_guide_v1';
const OWNERS = 'kx_pen_owner_v1';
const FILE_OWNERS = 'kx_pen_makers_v1';
const CAPTIONS = 'kx_pen_live_asr';
const SUBTITLES = 'kx_pen_trans_lang';

type ByAddress<Value> = { [address: string]: Value | undefined };

/** Settings that couldn't be stored: they are kept for the life of the page. */
const unstored = new Map<string, string>();

const loadSetting = (key: string) => unstored.get(key) ?? loadItem(key);

function saveSetting(key: string, value: string): void {
  if (saveItem(key, value)) unstored.delete(key);
  else unstored.set(key, value);
}

/** The settings for recording cards, and the stored data of each card. */
export const settings = {
  reconnects: () => loadSetting(RECONNECT) !== '0',
  setReconnects: (on: boolean) => saveSetting(RECONNECT, on ? '1' : '0'),

  /** Live captions of the card's recordings. */
  captions: () => loadSetting(CAPTIONS) !== '0',
  setCaptions: (on: boolean) => saveSetting(CAPTIONS, on ? '1' : '0'),

  /** The language of the subtitles; "" for none. */
  subtitles: () => loadSetting(SUBTITLES) ?? '',
  setSubtitles: (language: string) => saveSetting(SUBTITLES, language),

  /** The card's original name; the user may have renamed it since. */
  modelOf: (address = '') => loadJson<ByAddress<string>>(MODELS)?.[address] ?? '',
  rememberModel(address: string, name: string): void {
    if (name && !settings.modelOf(address)) saveJson(MODELS, { ...loadJson<ByAddress<string>>(MODELS), [address]: name });
  },

  /** The card's last user in this app was another one, or is unknown, and the present user hasn't taken it over. */
  belongsToOther: (address = ''): boolean => address !== '' && loadJson<ByAddress<string>>(OWNERS)?.[address] !== dataOwner(),
  /** For a card that the user has chosen in a search, or paired in an earlier version: it becomes theirs, unless it has an owner. */
  claimUnowned(address: string): void {
    if (!loadJson<ByAddress<string>>(OWNERS)?.[address]) settings.setOwner(address);
  },
  setOwner: (address = '') => saveJson(OWNERS, { ...loadJson<ByAddress<string>>(OWNERS), [address]: dataOwner() }),

  /**
   * Makes the present user the owner of the card. The files in `othersFiles` stay with their owners. One without an owner may
   * be of the last user or of this one, for the card knows no users: it is fetched only on request.
   */
  claimCard(address = '', othersFiles: string[]): void {
    const all = loadJson<ByAddress<ByAddress<string>>>(FILE_OWNERS);
    const fileOwners = Object.fromEntries(othersFiles.map((name) => [name, all?.[address]?.[name] ?? UNKNOWN]));
    saveJson(FILE_OWNERS, { ...all, [address]: fileOwners });
    settings.setOwner(address);
  },
  /** The waiting files that belong to other users. */
  filesOfOthers(address = '', waiting: string[]): string[] {
    if (settings.belongsToOther(address)) return waiting;
    const owners = loadJson<ByAddress<ByAddress<string>>>(FILE_OWNERS)?.[address];
    return waiting.filter((name) => owners?.[name] && owners[name] !== dataOwner());
  },

  guideSeen(address: string): boolean {
    try {
      return (JSON.parse(localStorage.getItem(GUIDES) ?? '{}') as ByAddress<number>)[address] === 1;
    } catch {
      // With unreadable storage, the guide would be shown each time.
      return true;
    }
  },
  markGuideSeen: (address: string) => saveJson(GUIDES, { ...loadJson<ByAddress<number>>(GUIDES), [address]: 1 }),
};
