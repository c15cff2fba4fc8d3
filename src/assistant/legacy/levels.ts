// Risk levels of actions, which decide whether the user's approval is needed.

const LEVELS: { [level: string]: { label: string; long: string; about: string; tone: string } } = {
  L0: { label: '自动', long: '自动执行', about: '直接执行', tone: 'accent' },
  L1: { label: '确认', long: '执行前确认', about: '发前确认', tone: 'warn' },
  L2: { label: '重要', long: '重要需审批', about: '外部沟通', tone: 'danger' },
};

export const levels = Object.entries(LEVELS);

export const levelOf = (risk = 'L0') => LEVELS[risk.toUpperCase()] ?? { label: risk, long: risk, about: '', tone: '' };
