import { dataOwner, loadItem, loadJson, saveItem, saveJson } from '../net';

const RECONNECT = 'kx_pen_auto_reconnect_v1';
const MODELS = 'kx_pen_model_v1';
const GUIDES = 'kx_pen_first_guide_v1';
const OWNERS = 'kx_pen_owner_v1';
const WORDS = 'kx_pen_live_asr';
const SUBTITLES = 'kx_pen_trans_lang';

type ByAddress<Value> = { [address: string]: Value | undefined };

/** What the user has chosen for the recording card, and what is remembered of each card. */
export const settings = {
  reconnects: () => loadItem(RECONNECT) !== '0',
  setReconnects: (on: boolean) => saveItem(RECONNECT, on ? '1' : '0'),

  /** Words appear while the card records. */
  liveWords: () => loadItem(WORDS) !== '0',
  setLiveWords: (on: boolean) => saveItem(WORDS, on ? '1' : '0'),

  /** The language of the subtitles; "" for none. */
  subtitles: () => loadItem(SUBTITLES) ?? '',
  setSubtitles: (language: string) => saveItem(SUBTITLES, language),

  /** The name under which a card was found first; the user may have given it another one since. */
  modelOf: (address = '') => loadJson<ByAddress<string>>(MODELS)?.[address] ?? '',
  rememberModel(address: string, name: string): void {
    if (name && !settings.modelOf(address)) saveJson(MODELS, { ...loadJson<ByAddress<string>>(MODELS), [address]: name });
  },

  /** Somebody else has used the card in this app, and may have made what waits on it. */
  isOthers(address = ''): boolean {
    const owner = loadJson<ByAddress<string>>(OWNERS)?.[address];
    return Boolean(owner) && owner !== dataOwner();
  },
  /** "" once the card is forgotten. */
  setOwner: (address = '', user = dataOwner()) => saveJson(OWNERS, { ...loadJson<ByAddress<string>>(OWNERS), [address]: user }),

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
