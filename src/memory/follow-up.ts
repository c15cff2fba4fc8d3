import { briefing, type Initiative } from '../assistant';
import { copied } from '../core/device/copy-text';
import { tagText } from '../core/ui/ai-mark';
import { API, asText, send, whenUserLeaves, type ServiceError } from '../net';
import { typed } from '../core/ui/typed';

// Actions for a drafted follow-up message. Each resolves to the reason if it failed; then nothing has changed.

const CHANNELS: { [channel: string]: string } = { im: '即时消息', email: '邮件', '1on1': '一对一' };
export const channelName = (channel: string): string => CHANNELS[channel] ?? channel;

/** True if the message is about this commitment. */
export const isAbout = (commitmentId: string | undefined, { target }: Initiative): boolean =>
  Boolean(commitmentId) && asText(target?.commitment_id) === commitmentId;

export const followUpKey = ({ id }: Initiative) => `draft ${id}`;

/** The message with the user's changes. */
export const followUpText = (initiative: Initiative): string => typed.text(followUpKey(initiative), generatedText(initiative));

export const generatedText = ({ draft_body = '' }: Initiative): string => draft_body.replaceAll('\r', '');

export const copyFollowUp = async (initiative: Initiative): Promise<string | undefined> =>
  (await copied(tagText(followUpText(initiative)))) ? undefined : '复制失败';

/** Copies the message and marks it as sent, which happens only after copying has succeeded. */
export async function adopt(initiative: Initiative): Promise<string | undefined> {
  return (await copyFollowUp(initiative)) ?? settled(initiative, API.initiativeSent);
}

export const dismiss = (initiative: Initiative): Promise<string | undefined> => settled(initiative, API.initiativeDismiss);

/** The running scan. It may take minutes, so all callers share it. */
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
  typed.forget(followUpKey(initiative));
  briefing.settle(initiative.id);
  return undefined;
}

export const failureOf = (work: Promise<unknown>): Promise<string | undefined> =>
  work.then(
    () => undefined,
    ({ status, isRefusal, message }: ServiceError) => (status === 0 ? '网络有点慢，请稍后再试' : (isRefusal && message) || '操作失败'),
  );
