import { html, type TemplateResult } from 'lit-html';
import { fmtLength, fmtPosition, icon, on, toast, type Recording } from '../core';
import { openChoiceSheet } from '../core/ui/choice-sheet';
import { player, SPEEDS, togglePlayback } from './player';
import { hasAudio } from './content/minutes';
import { repaint } from './shown';
import './play-bar.css';

/** Seconds to move per key. The browser's own step is a share of the duration: minutes in a long recording. */
const STEPS: { [key: string]: number } = {
  ArrowLeft: -5, ArrowDown: -5, ArrowRight: 5, ArrowUp: 5, PageDown: -60, PageUp: 60, Home: -Infinity, End: Infinity,
};

/** The position under the finger while the slider is being dragged; null after a drag that has ended without a choice. */
let dragged: number | null | undefined;

function cancelDrag(): void {
  if (dragged !== undefined) dragged = null;
}

on('view-entered', cancelDrag);

export function playBar(record: Recording): TemplateResult {
  const length = player.lengthOf(record);
  const position = dragged ?? player.positionIn(record);
  const isPlaying = player.isPlaying(record);
  const skip = (by: number) => player.seek(record, player.positionIn(record) + by);
  const drag = (event: Event) => {
    dragged = Number((event.target as HTMLInputElement).value);
    repaint();
  };
  /** The phone has taken the finger off, for a call or a gesture of its own. */
  const cancel = () => {
    cancelDrag();
    repaint();
  };
  const drop = (event: Event) => {
    const isCancelled = dragged === null;
    dragged = undefined;
    // The browser may report the change late, when the slider loses the focus.
    if (isCancelled) return;
    player.seek(record, Number((event.target as HTMLInputElement).value));
    // Dragged to the end, playback would start again from the beginning.
    if (player.positionIn(record) < length) player.play(record).catch(() => undefined);
  };
  const press = (event: KeyboardEvent) => {
    const by = STEPS[event.key];
    if (by === undefined) return;
    event.preventDefault();
    skip(by);
  };
  const bar = html`
    <div class="z-pgwrap">
      <input
        type="range"
        class="z-pgt"
        aria-label="播放进度"
        aria-valuetext=${fmtPosition(position)}
        min="0"
        max=${length}
        step="any"
        .value=${String(position)}
        style="--done: ${length ? Math.min(100, (position / length) * 100) : 0}%"
        ?disabled=${!length}
        @keydown=${press}
        @input=${drag}
        @touchcancel=${cancel}
        @change=${drop}
      />
      <span class="z-ptime">${fmtPosition(position)}${length ? ` / ${position ? fmtPosition(length) : fmtLength(length)}` : ''}</span>
    </div>
    <div class="buttons">
      <span class="side"></span>
      <button type="button" class="z-sk" data-d="-15" aria-label="后退 15 秒" @click=${() => skip(-15)}>${icon('skipBack')}<b>15</b></button>
      <button
        type="button"
        class="z-pl"
        aria-label=${isPlaying ? '暂停' : '播放'}
        @click=${() => togglePlayback(record)}
      >
        ${icon(isPlaying ? 'pause' : 'play')}
      </button>
      <button type="button" class="z-sk" data-d="15" aria-label="前进 15 秒" @click=${() => skip(15)}><b>15</b>${icon('skipAhead')}</button>
      <button
        type="button"
        class="z-spd side ${player.skipSilence ? 'has-skip' : ''}"
        aria-label="${player.speed}× 播放速度与静音跳过"
        aria-pressed=${player.skipSilence}
        @click=${openPlaybackSheet}
      >
        ${player.speed}×
      </button>
    </div>
  `;
  if (hasAudio(record)) return html`<div class="kx-zdt-playbar">${bar}</div>`;
  const explain = () => toast('该录音没有可回放的音频');
  return html`<div class="kx-zdt-playbar no-audio" @click=${explain}><div inert>${bar}</div></div>`;
}

function openPlaybackSheet(): void {
  openChoiceSheet<number | 'silence'>({
    icon: 'play',
    title: '播放',
    sub: '速度与静音跳过',
    items: [
      ...SPEEDS.map((speed) => ({ v: speed, nm: `${speed}×`, on: speed === player.speed })),
      { v: 'silence', nm: '跳过静音', sub: player.skipSilence ? '已开启 · 自动跳过段落间空白' : '关闭 · 按原速完整播放', on: player.skipSilence },
    ],
    onPick: (choice) => (choice === 'silence' ? player.toggleSkipSilence() : player.setSpeed(choice)),
  });
}
