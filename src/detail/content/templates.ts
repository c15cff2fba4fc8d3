/*
 * Lists the templates for minutes and finds the one that a recording uses.
 */
import type { Recording } from '../../core';

/** The service's templates for minutes. */
export const TEMPLATES = [
  { id: 'meeting', name: '会议纪要', text: '摘要·决策·待办·参会人' },
  { id: 'visit', name: '客户拜访', text: '诉求·关注点·跟进' },
  { id: 'classroom', name: '课堂笔记', text: '知识点·例题·作业' },
  { id: 'interview_note', name: '访谈速记', text: '问答对·金句·画像' },
  { id: 'call', name: '通话记录', text: '事项·口头承诺' },
  { id: 'conversation', name: '对话纪要', text: '双语对照·共识·跟进' },
] as const;

/**
 * An unknown id gets the name of the first entry, so the order of the list matters.
 */
export const templateName = (id: string): string => (TEMPLATES.find((template) => template.id === id) ?? TEMPLATES[0]).name;

export function templateOf({ metadata }: Recording): { id: string; name: string } {
  // A stored template, unless empty, takes precedence over the source.
  const id = metadata?.template || (metadata?.source === 'conversation' ? 'conversation' : 'meeting');
  return { id, name: templateName(id) };
}
