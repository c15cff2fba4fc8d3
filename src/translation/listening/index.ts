/*
 * Shows the subtitles of a lecture while it is heard, with its time, languages and troubles.
 * `TalkScreen` creates the `Lecture`, which holds all of this; the handlers here change the
 * lecture or the settings, and `draw` builds the whole screen from them. Before the lecture has
 * begun, the body shows a waiting state or a missing microphone, afterwards the subtitles and the
 * key that ends it. The back key and the end key both go through `end`, where the screen object
 * gets the summary to show.
 */
import { html, nothing, render } from 'lit-html';
import { fmtDur, icon, publish, type Visit } from '../../core';
import { screenHead } from '../../core/ui/screen-head';
import { languageOf } from '../languages';
import { pairPill, pickLanguage } from '../pickers';
import { languagesOf } from '../sessions/session';
import { ENDING, TalkScreen } from '../sessions/talk-screen';
import { changeTalkConfig, talkConfig } from '../settings';
import { banner } from '../speech/banner';
import { NewestPill } from '../speech/newest-pill';
import { cardBlocks } from './card-blocks';
import { Lecture } from './lecture';
import './listening.css';

/**
 * Both are optional, because they are missing until this screen is first entered.
 */
declare global {
  interface Window {
    /** The lecture on screen, and a way to add subtitles, for scripts outside the bundle. */
    __odListenState?(): Lecture;
    __odListenAppendFinal?(src: string, dst: string): void;
  }
}

/** Starts listening at once. The lecture ends with the screen. */
export function enter(visit: Visit): void {
  const { view } = visit;
  // `draw` can be passed here because functions are hoisted, but it reads constants that are set
  // further down. It must not run before they are, so the first `paint` stands near the end of
  // `enter`.
  const screen = new TalkScreen(visit, Lecture, draw);
  const { talk: lecture, paint } = screen;
  const newest = new NewestPill(paint);

  function end(): void {
    void screen.end('本次同传没有内容', ({ duration_sec, turns, lang_pair, segments = [] }) => {
      const [from, to] = languagesOf({ lang_pair });
      // Needs at least one segment: with an empty list this line throws.
      const { src, dst } = segments.at(-1)!;
      return {
        title: '同传已结束',
        done: '听译完成',
        about: `${languageOf(from).nm} → ${languageOf(to).nm}`,
        figures: [[fmtDur(duration_sec), '时长'], [String(turns), '字幕段']],
        excerpt: html`<h3>最后一段 · 讲者</h3><p lang=${from}>${src}</p><p lang=${to}><b>${dst}</b></p>`,
      };
    });
  }

  // Asks two questions in a row. The running connection is renewed only after the second answer;
  // closing either sheet leaves it as it is.
  function chooseLanguages(): void {
    if (screen.isEnding) return;
    pickLanguage({ title: '对方说（识别语言）', current: talkConfig.listenSrc }, (listenSrc) => {
      // For the next connection, if the second question is closed.
      talkConfig.listenSrc = listenSrc;
      pickLanguage({ title: '译成', current: talkConfig.listenDst }, (listenDst) => {
        changeTalkConfig({ listenSrc, listenDst });
        lecture.reconnect();
      });
    });
  }

  /** The class of what blinks, for every other second. */
  const blink = () => (Math.floor(lecture.seconds) % 2 ? 'off' : '');

  const subtitles = () => {
    const { cards, live, languages } = lecture;
    const speaking = live.src || live.dst;
    if (cards.length === 0 && !speaking) {
      return html`<div class="state od-ls-empty">${icon('microphone')}<span>聆听中…原文与译文会显示在这里</span></div>`;
    }
    // The unfinished sentence stands outside the blocks, below the finished cards, and vanishes
    // when both of its texts are empty. Its translation gets a paragraph only once there is one.
    return html`${cardBlocks(lecture)}${speaking
      ? html`<article id="od-ls-live" class="od-ltseg live" aria-busy="true">
          <p class="src" lang=${languages.from}>${live.src}<i class="od-cur ${blink()}"></i></p>
          ${live.dst ? html`<p class="dst" lang=${languages.to}>${live.dst}</p>` : nothing}
        </article>`
      : nothing}`;
  };

  const body = () => {
    const { hasBegun, troubles, languages } = lecture;
    // Only before the beginning does a missing microphone fill the screen. Later the banner tells
    // of it, and the subtitles stay readable.
    if (!hasBegun && troubles.hasNoMicrophone) {
      return html`<div class="state">${icon('microphone')}<strong>无法访问麦克风</strong>
        <button type="button" class="button primary" @click=${() => lecture.listen()}>重试</button></div>`;
    }
    if (!hasBegun) return html`<div class="state"><span class="od-spin"></span>正在开启同声传译…</div>`;
    const pair = `${languageOf(languages.from).short} → ${languageOf(languages.to).short}`;
    // The same tap on the banner tries the microphone again if it is missing, and otherwise clears
    // the complaint.
    const dismiss = () => (troubles.hasNoMicrophone ? void lecture.listen() : lecture.note({ complaint: undefined }));
    return html`<div id="od-ls-flow" class="od-scroll">${subtitles()}</div>
      <div class="od-tstate">${newest.button('od-ls-newpill', lecture.cards.length)}
        ${banner(troubles, dismiss, screen.isEnding
          ? html`<span class="copy"><b>${ENDING}</b></span>`
          : html`<span class="od-ears ${blink()}">${icon('microphone')}</span><span class="copy"><b>正在收听 · ${pair}</b><small>手机朝向声源即可</small></span>`)}
        <button type="button" class="button danger" @click=${end}>${screen.isWaiting ? html`<span class="od-spin"></span>` : '结束'}</button>
      </div>`;
  };

  function draw(): void {
    const { hasBegun: isLive, languages: { from, to } } = lecture;
    // `inert` blocks the whole screen while it waits, so a second tap can't call `end` again.
    render(
      html`<div id="od-talk-listen-root" class="od-scr" ?inert=${screen.isWaiting}>
        ${screenHead({
          title: isLive ? `同传 · ${fmtDur(Math.floor(lecture.seconds))}` : '同声传译',
          sub: isLive ? (lecture.headset ? '🎧 译文输出至耳机' : '字幕模式（未连接耳机）') : undefined,
          back: end,
          actions: isLive ? pairPill(from, to, chooseLanguages) : nothing,
        })}
        ${body()}
      </div>`,
      view,
    );
    // Looked up after the render, when the new cards are in place. Before the lecture has begun
    // there is no such element.
    const flow = view.querySelector<HTMLElement>('#od-ls-flow');
    if (flow) newest.update(flow, lecture.cards.length);
  }

  // Published anew at each visit, so that scripts reach the latest lecture.
  publish({
    __odListenState: () => lecture,
    __odListenAppendFinal: (src, dst) => lecture.add({ src, dst }),
  });
  // The time in the title and the blinking depend on `lecture.seconds` alone, so they need a
  // repaint each second: at second 12 the class is empty, at 13 it is "off".
  const clock = setInterval(paint, 1000);
  screen.signal.addEventListener('abort', () => clearInterval(clock));
  // Painted before listening starts, so that the waiting state is visible while the microphone is
  // being opened.
  paint();
  void lecture.listen();
}
