/*
 * Turns the state of the card into the templates of its device page. viewOf picks a view by a
 * fixed order of checks, and that view builds its markup from the small pieces below it. The views
 * of a known card go through knownCard, which stacks the device card, a tip, the setting rows and
 * the main action. No template keeps state: a click calls an imported action or changes the card,
 * and the page shows the result when a view is rendered again. The settings are read during that
 * rendering, not taken from the card.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { icon, iconInText, type IconName } from '../core';
import { languageName } from '../core/ui/languages';
import { told } from '../core/ui/told';
import '../core/ui/switch.css';
import type { PenDevice } from '../shell';
import {
  askToForget, disconnect, endGuide, giveUpReconnect, openBluetoothSettings, reconnect, refresh, setReconnects, UNNAMED,
} from './actions';
import { cardArt } from './card-art';
import { fetchFiles } from './files';
import { live } from './live';
import { chooseSubtitles } from './subtitle-sheet';
import { connect, search } from './pairing';
import { closePane, openPane } from './panes';
import { openRename } from './rename-sheet';
import { settings } from './settings';
import { changeCard, isFetching, ownUnsynced, syncPercent, unsynced, type CardState } from './state';
import { isSpent } from './sync-brake';
import { mb, mmss, OTHERS, signalText, whenText } from './texts';

type View = (card: CardState) => TemplateResult;

/** Chooses the view of the device page: the first that applies. */
export function viewOf(card: CardState): View {
  const { syncing, devicePane, paneCovered, showGuide, justConnected, state, connectFailed, btOff, devices, paired, scanPhase } = card;
  // An open pane survives a sync: with devicePane 'keys' and paneCovered false, this check fails
  // and the next line shows the keys. Once paneCovered is true, the sync view wins although
  // devicePane is still set.
  if (syncing && (paneCovered || !devicePane)) return viewSyncing;
  if (devicePane) return { keys: viewKeys, storage: viewStorage, trans: viewTrans }[devicePane];
  // The guide and the just-connected view have to be checked before 'ready'. In the other order a
  // ready card would go straight to viewConnected, and neither would appear.
  if (showGuide) return viewFirstGuide;
  if (justConnected) return viewJustConnected;
  if (state === 'ready') return viewConnected;
  // A paired card that failed outside a search is passed over here. Unless a later check applies,
  // it ends in viewPairedIdle, which tells of the failure in its note.
  if (connectFailed && (scanPhase || !paired)) return viewConnectFailed;
  if (btOff) return viewBluetoothOff;
  // A paired card that is only disconnected isn't offered in a list.
  if (devices.length > 0 && (!paired || scanPhase)) return viewDeviceList;
  // Devices found during a search lead to the list above, so this line is reached with an empty
  // list: 'paused' here means that the search stopped without a find.
  if (scanPhase) return { searching: viewSearching, hinting: viewHinting, paused: viewPaused }[scanPhase];
  return paired ? viewPairedIdle : viewNoDevice;
}

// Pieces

const status = (title: string, sub = '') =>
  html`<div class="kx-pen-state"><h2>${told(title)}</h2>${sub ? html`<span>${sub}</span>` : nothing}</div>`;

/**
 * The click calls `run`; `act` only labels the element through data-act. An empty `look` leaves
 * out the primary style.
 */
const button = (label: string, act: string, run: () => unknown, look = 'primary') =>
  html`<button type="button" class="button wide ${look}" data-act=${act} @click=${run}>${label}</button>`;

const foot = (content: unknown) => html`<div class="kx-pen-foot-act">${content}</div>`;
const small = (text: string) => html`<p class="kx-pen-foot">${text}</p>`;
const spinner = () => html`<i class="kx-pen-spin" aria-hidden="true"></i>`;
const searchAgain = () => button('重新搜索', 'scan', search);

const steps = () => html`<ol class="kx-pen-steps">
  <li class="card">长按卡片按键<b>开机</b></li>
  <li class="card">把卡片<b>靠近手机</b></li>
</ol>`;

const texts = (label: unknown, sub?: unknown) =>
  html`<span class="row-text">${label}${sub ? html`<small>${sub}</small>` : nothing}</span>`;

const box = (mark: IconName, title: string, sub = '') =>
  html`<div class="card kx-pen-card">${icon(mark)}${texts(html`<b>${title}</b>`, sub)}</div>`;

/**
 * `act` makes a row clickable, so `run` has no effect in a row without it, unless `on` makes the
 * row a switch.
 */
interface RowOptions {
  act?: string;
  run?: () => unknown;
  sub?: unknown;
  /** The state of a switch; absent for other rows. */
  on?: boolean;
}

/** A row of the settings: plain text, a button that opens something, or a switch. */
function row(label: string, value: string, { act, run, sub, on }: RowOptions = {}): TemplateResult {
  // Compares with undefined because false is a valid state, a switch that is off. A switch returns
  // here and ignores `value`.
  if (on !== undefined) {
    return html`<button type="button" class="row" role="switch" aria-checked=${on} data-act=${act}
      @click=${run}>${texts(label, sub)}<span class="switch"></span></button>`;
  }
  const content = html`${texts(label, sub)}${value ? html`<span class="row-value">${value}</span>` : nothing}`;
  return act
    ? html`<button type="button" class="row" data-act=${act} @click=${run}>${content}${icon('forward')}</button>`
    : html`<div class="row">${content}</div>`;
}

/**
 * An item may itself be an array, which lit-html renders in place: settingRows passes its
 * capabilities that way.
 */
const rows = (...content: unknown[]) => html`<div class="rows kx-pen-rows">${content}</div>`;

// Looking for a card

const viewNoDevice: View = () => html`
  <div class="state kx-pen-empty">${cardArt()}<strong>还没有添加设备</strong><span>添加后按卡片按键录音，自动同步</span></div>
  ${foot(button('添加设备', 'add', search))}
`;

const viewSearching: View = () => html`${status('添加设备')}${steps()}<p class="kx-pen-scanline">${spinner()}正在搜索…</p>`;
const viewHinting: View = () => html`${status('还在搜索…')}${steps()}<p class="kx-pen-scanline">${spinner()}搜索中…</p>`;
const viewPaused: View = ({ error }) => html`
  ${status('未找到设备', error || '卡片没开机？还是不在身边？')}${box('warning', '已停止搜索')}${searchAgain()}
`;

/**
 * Rows are keyed by address, so a row's element follows its device when the list is reordered. The
 * foot is empty while a connection is being made, which leaves no second search to start; during a
 * scan it holds a text, and otherwise the search button.
 */
const viewDeviceList: View = (card) => html`
  ${status('选择设备')}
  <div class="rows kx-pen-list">${repeat(card.devices, ({ address }) => address, (device) => deviceItem(card, device, '连接'))}</div>
  ${card.connecting ? nothing : card.scanPhase && card.state === 'scanning' ? small('搜索中…') : foot(searchAgain())}
`;

const tag = (text: string) => html`<span class="chip accent">${text}</span>`;

function deviceItem({ connecting, paired }: CardState, { address, name, rssi }: PenDevice, tail: string): TemplateResult {
  // `connecting` holds an address, so at most the row with that address shows the spinner, and the
  // others keep their tag.
  const isPicked = connecting === address;
  // The bdi element isolates the name, so one written from right to left can't reorder the tag
  // behind it.
  const title = html`<b><bdi>${name || UNNAMED}</bdi>${paired?.address === address ? tag('已配对') : nothing}</b>`;
  return html`<button type="button" class="row kx-pen-item" data-act="pick" data-addr=${address} @click=${() => connect(address)}>
    ${texts(title, isPicked ? '正在连接…' : signalText(rssi))}${isPicked ? spinner() : tag(tail)}
  </button>`;
}

/**
 * Used by the view of a failed connection and by the note of a paired card that isn't connected.
 */
const FAILED_HINT = '可能被其他设备连着，或太远';

const viewConnectFailed: View = (card) => {
  const { devices, connectFailed: address, paired } = card;
  // The failed address may be missing from the found devices, for example after reconnecting to a
  // paired card without a search. The row is then built from the address itself, with the paired
  // card's name and a fixed rssi, so that a tap can still try the same address again.
  const device = devices.find((found) => found.address === address) ?? { address, name: paired?.name, rssi: -70 };
  return html`
    ${status('连接失败', FAILED_HINT)}<div class="rows kx-pen-list">${deviceItem(card, device, '重试')}</div>${foot(searchAgain())}
  `;
};

const viewBluetoothOff: View = () => html`
  ${status('蓝牙未开启')}${box('bluetooth', '请开启蓝牙后重试', '仅连接已配对的录音卡片')}${button('去开蓝牙', 'bt', openBluetoothSettings)}
`;

const viewFirstGuide: View = () => html`
  <div class="state kx-pen-guide"><span class="ok">${icon('check')}</span><h2>卡片已连接</h2><span>接下来这样用它 ——</span></div>
  ${rows(
    row('录音键', '', { sub: html`长按 <b>2 秒</b> 起录 · 再 <b>2 秒</b> 停止` }),
    row('语音键', '', { sub: '长按说话，松开结束 · 边说边传' }),
  )}
  ${small('录完自动同步到手机，不用手动导入')}
  ${foot(button('知道了', 'guide-ok', endGuide))}
`;

// A known card

const viewSyncing: View = (card) => knownCard(card, { on: true, label: '同步中' });

const viewJustConnected: View = (card) => {
  const waiting = unsynced(card).length;
  // An empty list counts as still being read here, whereas viewConnected goes by filesRead. With 5
  // entries of which 2 are unsynced, the text is 待同步 2 段.
  const sub = card.entries.length === 0 ? '读取中…' : waiting ? `待同步 ${waiting} 段` : '已全部同步';
  return knownCard(card, { on: true, label: '已连接', sub });
};

const viewConnected: View = (card) => {
  const waiting = unsynced(card);
  const size = waiting.reduce((sum, entry) => sum + entry.size, 0);
  // The number of waiting recordings comes before filesRead, so what is already known to wait is
  // shown even while reading goes on.
  return knownCard(card, {
    on: true,
    label: '已连接',
    sub: waiting.length ? `待同步 ${waiting.length} 段 · ${mb(size)}` : card.filesRead ? '已全部同步' : '读取中…',
    note: card.skippedRecording > 0 ? '正在录音，录完才能同步' : '',
  });
};

const viewPairedIdle: View = (card) => {
  // The time of the last connection is left out during a reconnect, and also when whenText gives
  // an empty text. The subtitle then starts with 卡片仍可录音, without a separator.
  const last = card.reconnecting ? '' : whenText(card.paired?.lastConnectedAt);
  return knownCard(card, {
    on: false,
    label: card.reconnecting ? '正在重连' : '未连接',
    sub: `${last ? `上次 ${last} · ` : ''}卡片仍可录音`,
    note: card.connectFailed ? `连接失败，${FAILED_HINT}` : '',
  });
};

/**
 * `on` does more than colour the label: deviceCard also makes the subtitle a link to the storage
 * pane and adds the sync line.
 */
interface Condition {
  on: boolean;
  label: string;
  sub?: string;
  note?: string;
}

/**
 * `note` is split off because it stands below the device card; the rest of the condition goes into
 * that card.
 */
const knownCard = (card: CardState, { note, ...condition }: Condition) => html`
  ${deviceCard(card, condition)}${note ? html`<p class="kx-pen-tip">${note}</p>` : nothing}${settingRows(card)}${foot(mainAction(card))}
`;

const REFRESH_ICONS = { '': () => icon('retry'), doing: () => '…', done: () => icon('check') };

function deviceCard(card: CardState, { on, label, sub }: Condition): TemplateResult {
  const { paired, refreshState } = card;
  const name = paired?.name || UNNAMED;
  // The model is asked for even without a paired card, with an undefined address. It is shown only
  // when it differs from the name, so a card named after its model doesn't show the same text
  // twice.
  const model = settings.modelOf(paired?.address);
  return html`<section class="card kx-pen-card2">
    <div class="tx">
      <button type="button" class="name" data-act="rename" aria-label="设备名称：${name}，点按修改"
        @click=${openRename}><bdi>${name}</bdi>${icon('edit')}</button>
      ${model && model !== name ? html`<small class="kx-pen-model">${model}</small>` : nothing}
      <p class="line">
        <span class="chip pill ${on ? 'accent' : ''}">${label}</span>
        ${sub ? subtitle(sub, on) : nothing}
      </p>
    </div>
    <div class="side">
      <div class="tools">
        <button type="button" class="icon-button" data-act="keys" aria-label="按键说明"
          @click=${() => openPane('keys')}>${icon('info')}</button>
        <button type="button" class="icon-button" data-act="refresh" aria-label="刷新"
          @click=${refresh}>${REFRESH_ICONS[refreshState]()}</button>
      </div>
      ${cardArt()}
    </div>
    ${on ? syncLine(card) : nothing}
  </section>`;
}

const subtitle = (text: string, isLink: boolean) =>
  isLink
    ? html`<button type="button" class="kx-pen-sublink" data-act="storage"
        @click=${() => openPane('storage')}>${text}${iconInText('forward')}</button>`
    : html`<span class="sub">${text}</span>`;

/**
 * Gives progress while files are fetched, nothing when the card isn't ready or has nothing left to
 * sync, and otherwise an idle line with a button.
 */
function syncLine(card: CardState): TemplateResult | typeof nothing {
  const { syncReceived, syncTotal, syncDone, syncTotalCount: count, syncSuppressed, brake, state, error } = card;
  if (isFetching(card)) {
    const percent = syncPercent(card);
    // syncDone counts finished files, so the current one is one further: 2 done of 5 shows 第 3 段.
    // After the last file, 5 + 1 is capped at 5.
    const which = count > 1 ? `第 ${Math.min(syncDone + 1, count)} 段 / 共 ${count} 段` : '正在同步';
    return html`<div class="kx-pen-sync">
      <div class="kx-pen-prog" role="progressbar" aria-label="同步进度" aria-valuenow=${percent}><i style="width: ${percent}%"></i></div>
      <p class="kx-pen-syncsub">${which}${syncTotal > 0 ? ` · ${mb(syncReceived)} / ${mb(syncTotal)}` : ''}</p>
      <p class="kx-pen-syncsub">断开不丢内容，下次从断点续传</p>
    </div>`;
  }
  const waiting = unsynced(card);
  if (state !== 'ready' || waiting.length === 0) return nothing;
  // Some of the waiting recordings may not count as own. If none of them does, the line shows
  // OTHERS instead of the spinner, whatever the brake says.
  const own = ownUnsynced(card);
  // The first reason that applies is shown: an error, then no own recordings, then a suppressed
  // sync or a spent brake. An empty result means that the automatic sync is under way, and brings
  // the spinner.
  const stopped = error || (own.length === 0 ? OTHERS : syncSuppressed || isSpent(brake, own) ? '自动同步已停止' : '');
  // The button is there in both cases, so a sync can be started by hand after the automatic one
  // has stopped. The arrow function keeps the click event from reaching fetchFiles as an argument.
  return html`<div class="kx-pen-sync idle">
    ${stopped ? html`<span class="stopped">${stopped}</span>` : html`${spinner()}<span>正在自动同步…</span>`}
    <button type="button" class="kx-pen-synclink" data-act="sync" @click=${() => fetchFiles()}>立即同步</button>
  </div>`;
}

function settingRows(card: CardState): TemplateResult {
  const { battery, storage, firmware, serialNumber } = card;
  // Filtering before the join avoids a stray dot: with only a firmware the text is the firmware
  // alone, and with neither it is empty, which drops the row below.
  const versions = [firmware, serialNumber].filter(Boolean).join(' · ');
  // The battery is compared with null because 0 is a level worth showing. Conditions that fail
  // leave false, null or an empty text, which the filter removes; if no row is left, the whole
  // group is omitted.
  const capabilities = [
    battery !== null && row('电量', `${battery}%`),
    storage && storage.total > 0 && row('剩余存储', `${mb(storage.free)} / ${mb(storage.total)}`),
    versions && row('固件与序列号', versions),
  ].filter(Boolean);
  const subtitles = settings.subtitles();
  // Captions that are off hide a chosen subtitle language. With captions on, the language is named
  // if there is one, and otherwise the text says that there is transcription only.
  const captions = !settings.captions() ? '已关闭' : subtitles ? languageName(subtitles) : '仅转写';
  // The click sets the opposite of the value read here, so the rows must be rendered again before
  // a second tap can switch it back.
  const reconnects = settings.reconnects();
  return html`
    ${capabilities.length > 0 ? rows(capabilities) : nothing}
    ${rows(
      row('转写与翻译', captions, { act: 'trans', run: () => openPane('trans') }),
      row('自动重新连接', '', {
        act: 'toggle-auto',
        run: () => setReconnects(!reconnects),
        sub: html`<b>仅 App 打开时</b>`,
        on: reconnects,
      }),
    )}
  `;
}

function mainAction(card: CardState): TemplateResult {
  const { syncing, syncSuppressed, state, connecting, reconnecting, reconnectGaveUp, paired } = card;
  const main = () => {
    // Stopping only sets syncSuppressed, which also disables this button. It stays in that state
    // until `syncing` ends, because this check comes before the one for 'ready'.
    if (syncing) {
      return html`<button type="button" class="button wide primary" data-act="stop-sync" ?disabled=${syncSuppressed}
        @click=${() => changeCard({ syncSuppressed: true })}>停止同步</button>`;
    }
    if (state === 'ready') return button('断开连接', 'disconnect', disconnect, '');
    if (connecting) return html`<button type="button" class="button wide primary" disabled>连接中…</button>`;
    if (reconnecting) return button('停止重连', 'stop-reconnect', giveUpReconnect);
    // After the reconnects were given up, the button offers a search in place of another attempt.
    return reconnectGaveUp ? button('搜索设备', 'scan', search) : button('重新连接', 'reconnect', reconnect);
  };
  // During a sync the button is disabled, and `nothing` makes lit-html leave out data-act
  // altogether.
  const unbind = () => html`<p class="kx-pen-forget">
    <button type="button" class="kx-pen-forgetlink" data-act=${syncing ? nothing : 'forget'} ?disabled=${syncing}
      @click=${askToForget}>解除绑定</button>
    <span>${syncing ? '同步中不可用' : '解除后其他设备可连接'}</span>
  </p>`;
  return html`${main()}${paired ? unbind() : nothing}`;
}

// Panes

const back = () => foot(button('返回', 'back-device', closePane, ''));

const viewKeys: View = () => html`
  ${status('按键说明')}
  ${rows(
    row('录音键', '', { sub: '长按 2 秒起录 · 再 2 秒停止 · 3 秒开机 · 8 秒关机' }),
    row('语音键', '', { sub: '长按说话，松开结束 · 边说边传' }),
  )}
  ${back()}
`;

/**
 * The entries are keyed by name, so names must be unique within the list. Without entries the pane
 * asks for a connection, and the count in the heading is left out.
 */
const viewStorage: View = ({ entries }) => html`
  ${status('设备存储', entries.length > 0 ? `${entries.length} 段` : '')}
  ${entries.length === 0
    ? html`<p class="kx-pen-tip">连接后才能读取</p>`
    : html`<div class="rows kx-pen-list">
          ${repeat(entries, ({ name }) => name, ({ durationMs, size, synced }) => html`<div class="row kx-pen-item">
            ${texts(html`<b>${mmss(durationMs)}</b>`, mb(size))}${tag(synced ? '已同步' : '待同步')}
          </div>`)}
        </div>
        ${small('卡片上的内容需在设备上清理')}`}
  ${back()}
`;

const viewTrans: View = () => {
  // Read at each rendering; the switch below sets the opposite of this value.
  const hasCaptions = settings.captions();
  const subtitles = settings.subtitles();
  return html`
    ${status('转写与翻译')}
    <h2 class="kx-pen-grp">转写</h2>
    ${rows(row('实时转写', '', {
      act: 'toggle-asr',
      run: () => live.setCaptions(!hasCaptions),
      sub: '录音时同步出字',
      on: hasCaptions,
    }))}
    <p class="kx-pen-tip">关闭后仍录音同步，录完出转写</p>
    <h2 class="kx-pen-grp">翻译</h2>
    ${rows(row('实时翻译', subtitles ? languageName(subtitles) : '关', { act: 'trans-lang', run: chooseSubtitles }))}
    ${back()}
  `;
};
