/*
 * Holds the wording of the app's errors as a constant table with one entry per ErrorKind. Code
 * that knows the kind of an error looks up its entry and gets an icon name, a heading, an
 * explanation and a button label, for some kinds also a line about kept data. The entries are
 * plain strings without placeholders or handlers, so details such as a length or a file name can't
 * be filled in.
 */
import type { IconName } from '../ui/icons';
import type { ErrorKind } from './error-kinds';

/**
 * `preserved` may be absent even where `sub` says that the sound is kept, as for 'throttled' and
 * 'rate-limited', so its absence doesn't mean that data was lost.
 */
export interface ErrorText {
  icon: IconName;
  title: string;
  /**
   * Some of these texts promise behaviour: 'asr-failed' says that a retry uploads nothing twice,
   * 'throttled' that the recording is sent again by itself. A change to that behaviour needs a new
   * text here.
   */
  sub: string;
  /**
   * Only a label, ranging from a retry ('重试整理') to a mere dismissal ('知道了'), so the action bound
   * to the button has to suit the kind.
   */
  primary: string;
  /** Text on the data that was kept. */
  preserved?: string;
}

/**
 * Mapped over ErrorKind, so a new kind without an entry fails the type check, and so does an entry
 * for a name outside it. Mind two similar keys: 'rate-limited' has the text for a recording that
 * is too long, 'throttled' the one for too many requests.
 */
export const ERROR_TEXTS: { readonly [kind in ErrorKind]: ErrorText } = {
  'mic-blocked': {
    icon: 'blocked',
    title: '还不能使用麦克风',
    sub: '开启后即可录音和语音翻译，文本翻译、录音库和 AI 助手不受影响。',
    primary: '去开启',
  },
  'too-short': {
    icon: 'clock',
    title: '这段录音还不够长',
    sub: '目前不到 1 秒，还没有足够内容可处理。开始后说几秒话，再点完成即可。',
    primary: '再录一段',
  },
  silent: {
    icon: 'blocked',
    title: '暂时没有听清',
    sub: '这段录音里没有检测到清晰语音。可以靠近手机底部，在安静一些的环境中再录一次。',
    primary: '再录一段',
  },
  'asr-empty': {
    icon: 'microphone',
    title: '未识别到语音',
    sub: '原音已保存，可先回听再决定是否重录',
    primary: '重新录音',
    preserved: '原音已保留，可以正常回听',
  },
  'asr-failed': {
    icon: 'alert',
    title: '文字还没整理好',
    sub: '录音已保存，可回听或稍后重试 · 重试不会重复上传',
    primary: '重试整理',
    preserved: '原音已保留，可以正常回听',
  },
  'summary-no-transcript': {
    icon: 'microphone',
    title: '没有可整理的内容',
    sub: '原音已保存，确认有清晰语音后可重试转写',
    primary: '重试转写',
    preserved: '原音已保存，不会生成空白纪要',
  },
  'summary-failed': {
    icon: 'alert',
    title: '这次纪要还没生成',
    sub: '文字内容已保存，可以先查看或稍后再试。',
    primary: '重试生成',
    preserved: '原音和文字内容均已保存',
  },
  network: {
    icon: 'signal',
    title: '网络有点慢',
    sub: '录音已保存在本机，网络恢复后可以继续上传。',
    primary: '查看任务',
    preserved: '原音已保留，不会丢失',
  },
  'translation-empty': {
    icon: 'alert',
    title: '没有可翻译的内容',
    sub: '请输入文字，或重新说一次。空内容不会发送到翻译服务。',
    primary: '返回输入',
  },
  'translation-failed': {
    icon: 'alert',
    title: '这次翻译没有完成',
    sub: '可能是网络波动或翻译服务暂时不可用。原文仍在输入框中，可以直接重试。',
    primary: '重新翻译',
    preserved: '原文和已经完成的译文均已保留',
  },
  'start-fail': {
    icon: 'warning',
    title: '还不能开始录音',
    sub: '麦克风可能正被其他应用占用。关闭占用麦克风的应用后，再试一次。',
    primary: '关闭',
  },
  'stop-fail': {
    icon: 'warning',
    title: '录音还没有结束',
    sub: '请在系统通知栏停止 Odalen 录音，已录内容会继续保留。',
    primary: '关闭',
  },
  'no-api': {
    icon: 'warning',
    title: '当前浏览器不支持',
    sub: '需要 Chrome 80+ 或 Edge 内核 WebView 才能录音。',
    primary: '关闭',
  },
  unknown: {
    icon: 'warning',
    title: '暂时无法完成',
    sub: '请稍后重试。已经保存的录音、原文和结果不会被清空。',
    primary: '知道了',
  },
  'export-fail': {
    icon: 'download',
    title: '这次还没导出',
    sub: '已生成的内容仍在，可以检查网络后再试一次。',
    primary: '重试',
  },
  stale: {
    icon: 'microphone',
    title: '上次录音未结束',
    sub: '系统检测到后台还有一段录音在跑。是要继续，还是丢弃？',
    primary: '继续录音',
  },
  'rate-limited': {
    icon: 'alert',
    title: '这段录音太长了',
    sub: '超过了单条处理上限，没能自动转写。原音完整保留在本机，可以分段之后再上传。',
    primary: '知道了',
  },
  refused: {
    icon: 'alert',
    title: '这段录音没能上传',
    sub: '服务没有接受它，再次上传也不会成功。',
    primary: '知道了',
    preserved: '原音仍在本机，可以在录音库里找到',
  },
  'sound-lost': {
    icon: 'alert',
    title: '有录音没能保留',
    sub: '本机存储空间不足，有一段录音没能保存下来。',
    primary: '知道了',
  },
  throttled: {
    icon: 'clock',
    title: '请求太频繁了',
    sub: '短时间内的操作太多，服务端暂时限流。这段录音已排队，稍后会自动重传，原音完整保留在本机。',
    primary: '知道了',
  },
};
