// Every screen of the app, one line each. A screen that is fetched exports `enter`.
import { activeView, App, defineView, recordings, type ViewDescription } from './core';

/**
 * The rows are registered in this order. Apart from `rec`, which has its `enter` right here, and
 * `transcript`, which has no `screen`, each row gives a function that calls `import()`, so its
 * module isn't loaded along with this table. The paths are written out as literals, which lets a
 * bundler find the modules. `parent` refers to the `name` of another row, so the two must be
 * renamed together.
 */
const SCREENS: ViewDescription[] = [
  // Recordings. A failed load shows in the list itself.
  { name: 'rec', title: '录音', root: true, screen: { enter: () => App.loadList().catch(() => undefined) } },
  { name: 'transcript', title: '转写', sub: '逐句可编辑 · 发言人分段', reading: true },
  {
    name: 'summary', title: '会议纪要', sub: '决策 · 待办 · 邮件', restored: true, ofRecording: true, reading: true,
    isOver: recordings.isHidden, screen: () => import('./detail'),
  },

  // Translation
  { name: 'talk', title: '翻译', sub: '文字、语音与图片', root: true, screen: () => import('./translation/home') },
  { name: 'talk-text', ownHead: true, screen: () => import('./translation/text') },
  // A talk ends when it is left; going back never begins another one.
  {
    name: 'talk-live', ownHead: true, talking: true,
    // Being a function, this reads the active view at the time of the call, not when the table is
    // built. The text must equal the `name` of its own row: if only one of them were changed, the
    // talk would count as over even while it is on screen.
    isOver: () => activeView() !== 'talk-live', screen: () => import('./translation/conversation'),
  },
  {
    name: 'talk-listen', ownHead: true, talking: true,
    // Compares with its own name, not with that of the other talk. After a move from `talk-live`
    // to `talk-listen`, the former is over and this one isn't.
    isOver: () => activeView() !== 'talk-listen', screen: () => import('./translation/listening'),
  },
  { name: 'talk-records', ownHead: true, screen: () => import('./translation/records') },

  // Assistant
  {
    name: 'agent', title: 'AI 助手', sub: '从记录中找到答案', root: true, restored: true, reading: true,
    // Five rows name `agent` as their `parent`: `chat`, `outputhub`, `memory`, `insight` and
    // `weekly`. `person` leads to it in two steps, by way of `memory`.
    screen: () => import('./assistant/feed/screen'),
  },
  { name: 'chat', title: '智能对话', sub: '检索录音、对话与待办', parent: 'agent', restored: true, screen: () => import('./assistant/chat/screen') },
  { name: 'todohub', title: '待办中心', ownHead: true, screen: () => import('./assistant/todos/hub') },
  {
    name: 'confirm', title: '待确认', sub: '高风险动作 · 二次确认', restored: true, ofRecording: true, reading: true,
    isOver: recordings.isHidden, screen: () => import('./assistant/confirm/screen'),
  },

  // What the assistant has made
  { name: 'projects', title: '项目工作台', sub: '你确认后建立的项目（来自 AI 助手）', restored: true, screen: () => import('./assistant/workspace/projects') },
  { name: 'calendar', title: '日历', sub: 'AI 自动加入的事项', restored: true, screen: () => import('./assistant/workspace/calendar') },
  { name: 'artifacts', title: 'AI 生成的内容', sub: '笔记 · 草稿 · 已发', restored: true, screen: () => import('./assistant/workspace/documents') },
  { name: 'runs', title: 'AI 任务记录', sub: '所有 AI 任务留痕', restored: true, screen: () => import('./assistant/workspace/runs') },
  { name: 'timeline', title: '时间轴', sub: '所有录音按日聚合', restored: true, screen: () => import('./assistant/workspace/timeline') },
  { name: 'health', title: '记忆状态', sub: '已整理/AI 任务/待确认', restored: true, screen: () => import('./assistant/workspace/health') },
  {
    name: 'outputhub', title: '产出管理', sub: '内容 · 项目 · 日历', parent: 'agent', legacy: true,
    // The `legacy` flag and the folder go together in this table: the four rows with the flag load
    // their modules from a `legacy` folder, and no other row does.
    screen: () => import('./assistant/legacy/output-hub'),
  },

  // Memory
  { name: 'memory', parent: 'agent', ownHead: true, restored: true, screen: () => import('./memory/screen') },
  { name: 'person', parent: 'memory', ownHead: true, isOver: (of) => !of, screen: () => import('./memory/person-page') },
  { name: 'insight', title: '智能洞察', sub: '沉淀成周报', parent: 'agent', restored: true, screen: () => import('./memory/insight') },
  { name: 'initiatives', title: '承诺跟进', sub: '近 30 天 · 待跟进', restored: true, screen: () => import('./memory/initiatives') },
  { name: 'weekly', parent: 'agent', ownHead: true, legacy: true, screen: () => import('./memory/legacy/weekly') },
  {
    name: 'conflicts', title: '同名合并', sub: '疑似重复人物 · 需你确认', restored: true, legacy: true,
    // The name of a module needn't match the `name` of its view: `graph` is loaded from
    // `relations`, and `pendev` from `device-page`. Only the path matters here.
    screen: () => import('./memory/legacy/conflicts'),
  },
  { name: 'graph', title: '关系图谱', sub: '人物 · 高频协作', restored: true, legacy: true, screen: () => import('./memory/legacy/relations') },

  // Recording card
  { name: 'pendev', title: '设备管理', screen: () => import('./card/device-page') },

  // Me
  { name: 'me', title: '我的', sub: '账户与设置', root: true, restored: true, screen: () => import('./me/me-page') },
  { name: 'vocab', title: '专属词库', sub: '通用词库默认启用 · 行业词包可选', screen: () => import('./me/vocab-page') },
  { name: 'preferences', title: '我的偏好', sub: '个性化你的转写与摘要', restored: true, screen: () => import('./memory/preferences') },
];

/**
 * The views are registered when this is called, not when the module is imported. The functions
 * that import the screens are handed over uncalled.
 */
export function defineScreens(): void {
  // `forEach` also passes the position and the whole list, so a second parameter of `defineView`
  // would receive 0 for `rec` and 1 for `transcript`.
  SCREENS.forEach(defineView);
}
