import { html, nothing, render } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { fmtDur, icon, navigateBack, navigateTo, publish, screenHead, toast, type Visit } from '../../core';
import { languageOf } from '../languages';
import { pairPill, pickLanguage } from '../parts';
import { showEnd } from '../sessions/end-screen';
import { keepTalk, ownTalk, saveQuietly } from '../sessions/save-talk';
import { changeTalkConfig, talkConfig } from '../settings';
import { banner, type Notice } from '../speech/banner';
import { connectedHeadset } from '../speech/headset';
import { NewestPill } from '../speech/newest-pill';
import { joined } from '../speech/subtitles';
import { addToCards, type Card } from './cards';
import { Lecture } from './lecture';
import './listening.css';

declare global {
  interface Window {
    /** The lecture on screen, and a way to add to its subtitles, for whoever looks at it from outside. */
    __odListenState?(): Lecture;
    __odListenAppendFinal?(src: string, dst: string): void;
  }
}

/** Listening begins when the screen is entered, and ends with it. */
export function enter({ view, signal }: Visit): void {
  const scope = new AbortController();
  const id = ownTalk(scope.signal);
  let state: 'starting' | 'refused' | 'live' | 'ending' = 'starting';
  let notice: Notice = { kind: 'nothing' };
  let headset = '';
  let painting = 0;
  let kept = 0;

  const lecture = new Lecture(() => {
    // Words come many times a second; the screen shows them once a frame.
    painting ||= requestAnimationFrame(paint);
  }, notify, scope.signal);
  const newest = new NewestPill(() => paint());

  signal.addEventListener('abort', () => {
    if (scope.signal.aborted) return;
    const draft = lecture.draft();
    scope.abort();
    void saveQuietly(id, draft);
  }, { once: true });

  function notify(next: Notice): void {
    notice = next;
    paint();
  }

  async function start(): Promise<void> {
    state = 'starting';
    paint();
    try {
      await lecture.listen();
      state = 'live';
      headset = await connectedHeadset();
    } catch {
      if (signal.aborted) return;
      state = 'refused';
      toast('无法访问麦克风，请授权后重试');
    }
    paint();
  }

  async function end(): Promise<void> {
    if (state === 'ending') return;
    if (state !== 'live') return navigateBack('talk');
    state = 'ending';
    paint();
    const draft = await lecture.end();
    scope.abort();
    if (signal.aborted) return void saveQuietly(id, draft);
    const last = draft.segments!.at(-1);
    if (!last) {
      toast('本次同传没有内容');
      return navigateTo('talk');
    }
    const { listenSrc, listenDst } = talkConfig;
    await showEnd(view, id, draft, {
      title: '同传已结束',
      done: '听译完成',
      about: `${languageOf(listenSrc).nm} → ${languageOf(listenDst).nm}`,
      figures: [[fmtDur(draft.duration_sec), '时长'], [String(draft.turns), '字幕段']],
      excerpt: html`<h3>最后一段 · 讲者</h3><p>${last.src}</p><p><b>${last.dst}</b></p>`,
    }, signal);
  }

  function chooseLanguages(): void {
    pickLanguage({ title: '对方说（识别语言）', current: talkConfig.listenSrc }, (listenSrc) => {
      pickLanguage({ title: '译成', current: talkConfig.listenDst }, (listenDst) => {
        changeTalkConfig({ listenSrc, listenDst });
        lecture.reconnect();
      });
    });
  }

  const subtitles = () => {
    const { cards, live } = lecture;
    const speaking = live.src || live.dst;
    if (cards.length === 0 && !speaking) return html`<div class="state od-ls-empty">${icon('microphone')}<span>聆听中…原文与译文会显示在这里</span></div>`;
    return html`${repeat(cards, (card) => card, cardView)}${speaking
      ? html`<article id="od-ls-live" class="od-ltseg live"><p class="src">${live.src}<i class="od-cur"></i></p>${live.dst ? html`<p class="dst">${live.dst}</p>` : nothing}</article>`
      : nothing}`;
  };

  const body = () => {
    if (state === 'starting') return html`<div class="state" role="status"><span class="od-spin"></span>正在开启同声传译…</div>`;
    if (state === 'refused') return html`<div class="state">${icon('microphone')}<strong>无法访问麦克风</strong><button type="button" class="button primary" @click=${start}>重试</button></div>`;
    const pair = `${languageOf(talkConfig.listenSrc).short} → ${languageOf(talkConfig.listenDst).short}`;
    const dismiss = () => {
      const again = notice.kind === 'microphone';
      notify({ kind: 'nothing' });
      if (again) void start();
    };
    return html`<div id="od-ls-flow" class="od-scroll" role="log">${subtitles()}</div>
      <div class="od-tstate">${newest.button('od-ls-newpill', lecture.cards.length)}
        ${banner(notice, dismiss, html`<span class="od-ears">${icon('microphone')}</span><span class="copy"><b>正在收听 · ${pair}</b><small>手机朝向声源即可</small></span>`)}
        <button type="button" class="button danger" @click=${end}>${state === 'ending' ? html`<span class="od-spin"></span>` : '结束'}</button>
      </div>`;
  };

  function paint(): void {
    painting = 0;
    if (signal.aborted || (scope.signal.aborted && state !== 'ending')) return;
    const { cards } = lecture;
    if (cards.length !== kept && state === 'live') keepTalk(id, lecture.draft());
    kept = cards.length;
    const isLive = state === 'live' || state === 'ending';
    render(
      html`<div id="od-talk-listen-root" class="od-scr" ?inert=${state === 'ending'}>
        ${screenHead({
          title: isLive ? `同传 · ${fmtDur(Math.floor(lecture.seconds))}` : '同声传译',
          sub: isLive ? (headset ? '🎧 译文输出至耳机' : '字幕模式（未连接耳机）') : undefined,
          back: end,
          actions: isLive ? pairPill(talkConfig.listenSrc, talkConfig.listenDst, chooseLanguages) : nothing,
        })}
        ${body()}
      </div>`,
      view,
    );
    const flow = view.querySelector<HTMLElement>('#od-ls-flow');
    if (flow) newest.update(flow, cards.length);
  }

  publish({
    __odListenState: () => lecture,
    __odListenAppendFinal: (src, dst) => {
      addToCards(lecture.cards, { src, dst }, lecture.seconds, Date.now());
      paint();
    },
  });
  const clock = setInterval(paint, 1000);
  scope.signal.addEventListener('abort', () => clearInterval(clock));
  void start();
}

/** A lecture has hundreds; only the one that changes is drawn again. */
function cardView({ pairs }: Card) {
  const letters = pairs.reduce((sum, { src, dst }) => sum + src.length + dst.length, 0);
  return guard([letters, pairs.at(-1)?.src, pairs.at(-1)?.dst], () => {
    const { src, dst } = joined(pairs);
    return html`<article class="od-ltseg"><p class="src">${src}</p><p class="dst">${dst}</p></article>`;
  });
}
