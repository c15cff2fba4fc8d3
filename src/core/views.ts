// What the frame knows of each view.

export const ROOT_VIEWS: readonly string[] = ['rec', 'talk', 'agent', 'me'];

/** Where "back" leads from a view that was entered from elsewhere. */
export const PARENT: { readonly [view: string]: string } = {
  chat: 'agent',
  memory: 'agent',
  person: 'memory',
  weekly: 'agent',
  insight: 'agent',
};

/** Title and subtitle of the top bar; a view without a row keeps the texts of the one before. */
export const TITLES: { readonly [view: string]: readonly [title: string, subtitle: string] } = {
  rec: ['录音', ''],
  pendev: ['设备管理', ''],
  talk: ['翻译', '文字、语音与图片'],
  'talk-live': ['对话翻译', '按住说话 · 松开即译'],
  'talk-listen': ['同声传译', '单向 · 点击即开始'],
  'talk-text': ['文本翻译', '输入即译 · 可朗读'],
  'talk-records': ['翻译记录', '未存档保留 7 天'],
  agent: ['AI 助手', '从记录中找到答案'],
  chat: ['智能对话', '检索录音、对话与待办'],
  transcript: ['转写', '逐句可编辑 · 发言人分段'],
  summary: ['会议纪要', '决策 · 待办 · 邮件'],
  todos: ['待办中心', '跨录音聚合'],
  todohub: ['待办中心', '跨录音聚合 · 4 级筛选'],
  confirm: ['待确认', '高风险动作 · 二次确认'],
  memory: ['记忆', '图谱 · 人物与关系'],
  insight: ['智能洞察', '沉淀成周报'],
  graph: ['关系图谱', '人物 · 高频协作'],
  projects: ['项目', '进度 · 里程碑'],
  initiatives: ['承诺跟进', '近 30 天 · 待跟进'],
  calendar: ['日历', '日程 · 截止'],
  artifacts: ['产出管理', '内容 · 项目 · 日历'],
  outputhub: ['产出管理', '内容 · 项目 · 日历'],
  timeline: ['时间脉络', '近 7 天'],
  health: ['决策风格', '近 30 天'],
  conflicts: ['同名合并', '疑似重复人物 · 需你确认'],
  preferences: ['我的偏好', '个性化你的转写与摘要'],
  vocab: ['专属词库', '通用词库默认启用 · 行业词包可选'],
  me: ['我的', '账户与设置'],
};

/** Views that a reload returns to. */
export const RESTORED_VIEWS: readonly string[] = [
  'summary', 'memory', 'agent', 'todos', 'confirm', 'insight', 'initiatives', 'conflicts', 'preferences', 'projects',
  'calendar', 'artifacts', 'runs', 'timeline', 'health', 'me', 'chat', 'graph',
];
