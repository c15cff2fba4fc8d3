import { toast } from '../core';
import { openChoiceSheet } from '../core/ui/choice-sheet';
import { KestroAuth } from '../net';
import { changeProfile } from './profile';

// The language in which recordings are heard. It belongs to the account and holds on all its devices.

const HEARD = [
  { v: 'auto', nm: '自动', sub: '自动检测语种（默认）' },
  { v: 'zh', nm: '中文' },
  { v: 'en', nm: '英文' },
] as const;

const current = () => HEARD.find(({ v }) => v === KestroAuth.getUser()?.transcribe_lang) ?? HEARD[0];

export const heardLanguage = (): string => current().nm;

/** `done` runs once the service has taken the choice. */
export function chooseHeardLanguage(done: () => void): void {
  openChoiceSheet({
    title: '转写语言',
    sub: '录音上传与导入音频的转写语种',
    note: '全局偏好，保存在账号，跨设备生效。',
    items: HEARD.map((choice) => ({ ...choice, on: choice === current() })),
    onPick: (transcribe_lang) => {
      void changeProfile({ transcribe_lang }).then(
        ({ user, message }) => {
          toast(user ? `转写语言已设为「${heardLanguage()}」` : (message ?? '设置失败，请稍后重试'));
          done();
        },
        () => toast('设置失败，请稍后重试'),
      );
    },
  });
}
