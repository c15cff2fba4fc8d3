import { toast } from '../core';
import { openChoiceSheet } from '../core/ui/choice-sheet';
import { KestroAuth, type AccountReply } from '../net';
import { changeProfile } from './profile';

// The language for speech recognition. It is stored in the account and applies to all devices.

const HEARD = [
  { v: 'auto', nm: '自动', sub: '自动检测语种（默认）' },
  { v: 'zh', nm: '中文' },
  { v: 'en', nm: '英文' },
] as const;

export type HeardLanguage = (typeof HEARD)[number]['v'];

const current = () => HEARD.find(({ v }) => v === KestroAuth.getUser()?.transcribe_lang) ?? HEARD[0];

export const heardLanguage = (): string => current().nm;

/** `done`: runs after the service has stored the choice. */
export function chooseHeardLanguage(done: () => void): void {
  openChoiceSheet({
    title: '转写语言',
    sub: '录音上传与导入音频的转写语种',
    note: '全局偏好，保存在账号，跨设备生效。',
    items: HEARD.map((choice) => ({ ...choice, on: choice === current() })),
    onPick: (chosen) => void setHeardLanguage(chosen).then(done),
  });
}

export async function setHeardLanguage(transcribe_lang: HeardLanguage): Promise<void> {
  const { user, message } = await changeProfile({ transcribe_lang }).catch((): Partial<AccountReply> => ({}));
  toast(user ? `转写语言已设为「${heardLanguage()}」` : message || '设置失败，请稍后重试');
}
