import { $ } from '../core';
import { askToForget, disconnect, endGuide, refresh, setReconnects } from './actions';
import { to16k } from '../translation';
import { openDevicePage } from './entry';
import { fetchFile, fetchFiles, readFiles } from './files';
import { live, sourceFor } from './live';
import { openLive } from './live-view';
import { connect } from './pairing';
import { closePane, openPane } from './panes';
import { openRename } from './rename-sheet';
import { settings } from './settings';
import { card, changeCard, type CardState } from './state';
import { MAX_FETCHES, MAX_SAME_FETCHES, MIN_GAP_MS } from './sync-brake';

/** The actions for scripts outside the bundle. */
const actions = {
  supported: true,
  syncOne: fetchFile,
  openLive,
  state() {
    const { at, total, tries, waiting } = card().brake;
    const limits = { maxTries: MAX_SAME_FETCHES, maxTotal: MAX_FETCHES, minGapMs: MIN_GAP_MS };
    const _autoSync = { tries, total, sig: waiting.join('|'), sinceMs: at ? Date.now() - at : null, ...limits };
    return structuredClone({ ...card(), _autoSync });
  },
  _pick: connect,
  _disconnect: disconnect,
  _setAutoReconnect: setReconnects,
  _pane: (name: CardState['devicePane']) => (name ? openPane(name) : closePane()),
  _refreshList: readFiles,
  _openPage: openDevicePage,
  _refresh: refresh,
  _stopSync: () => changeCard({ syncSuppressed: true }),
  _sync: () => fetchFiles(),
  _rename: openRename,
  _asking: () => dialog() !== null,
  _askOk: () => $('.kx-cfm-ok', dialog() ?? undefined)?.click(),
  _askCancel: () => $('.kx-cfm-cancel', dialog() ?? undefined)?.click(),
  _guideOk: endGuide,
  _markGuideSeen: settings.markGuideSeen,
  _forget: askToForget,
  _liveAsrOn: settings.captions,
  _setLiveAsr: live.setCaptions,
  _transLang: settings.subtitles,
  _setTransLang: (language?: string) => live.setSubtitles(!language || language === 'off' ? '' : language),
  _down16k: to16k,
  _transSrcFor: (target: string) => sourceFor(target),
};

const dialog = () => $('[data-kx-overlay="confirm"]');

export function publishActions(): void {
  Object.defineProperties(window.__kxPen, Object.getOwnPropertyDescriptors(actions));
}
