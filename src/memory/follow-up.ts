import { briefing, type Initiative } from '../assistant';
import { copied } from '../core/device/copy-text';
import { tagText } from '../core/ui/ai-mark';
import { API, asText, send, whenUserLeaves, type ServiceError } from '../net';
import { typed } from '../core/ui/typed';

// What can be done with a drafted message. Each resolves to the reason when it failed, and changes nothing then.

const FAILED = '操作失败';

const CHANNELS: { [channel: string]: string } = { im: '即时消息', email: '邮件', '1on1': '一对一' };
export const channelName = (channel: string): string => CHANNELS[channel] ?? channel;

/** Whether the message is about this promise. One without an id belongs to none. */
export const isAbout = (promiseId: unknown, { target }: Initiative): boolean =>
  asText(promiseId) !== '' && asText(target?.commitment_id) === asText(promiseId);

export const draftKey = ({ id }: Initiative) => `draft ${id}`;

/** With the user's changes. */
export const draftOf = (initiative: Initiative): string => typed.text(draftKey(initiative), originalOf(initiative));

export const originalOf = ({ draft_body = '' }: Initiative): string => String(draft_body).replaceAll('\r', '');

export const copyDraft = async (initiative: Initiative): Promise<string | undefined> =>
  (await copied(tagText(draftOf(initiative)))) ? undefined : '复制失败';

/** Copies the message and counts it as sent: only once it is really in the user's hands. */
export async function adopt(initiative: Initiative): Promise<string | undefined> {
  return (await copyDraft(initiative)) ?? (await settled(initiative, API.initiativeSent) && FAILED);
}

export const dismiss = (initiative: Initiative): Promise<string | undefined> => settled(initiative, API.initiativeDismiss);

/** One at a time, whoever asks for it: it may take minutes, and writes what it finds. */
let scanning: Promise<string | undefined> | undefined;
whenUserLeaves(() => (scanning = undefined));

export const isScanning = () => scanning !== undefined;

export function scan(): Promise<string | undefined> {
  const own = (scanning ??= failureOf(send('POST', API.initiativesScan, {}, { timeoutMs: 180_000 })).finally(
    () => own === scanning && (scanning = undefined),
  ));
  return own;
}

async function settled(initiative: Initiative, address: (id: string) => string): Promise<string | undefined> {
  const failure = await failureOf(send('POST', address(initiative.id)));
  if (failure) return failure;
  typed.forget(draftKey(initiative));
  briefing.settle(initiative.id);
  return undefined;
}

export const failureOf = (work: Promise<unknown>): Promise<string | undefined> =>
  work.then(() => undefined, (error: ServiceError) => (error.status === 0 ? '网络有点慢，请稍后再试' : FAILED));
