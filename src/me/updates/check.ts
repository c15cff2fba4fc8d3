/*
 * Runs the update check that the user asks for, in the way that fits the installation's channel.
 * The shell and the site are queried, and their answer goes to `noteUpdate` and then to the dialog
 * or a toast. For the two stores the user is only sent there or told where to look.
 */
import { toast } from '../../core';
import { within } from '../../net';
import { plugin } from '../../shell';
import { ANDROID_APP } from '../deployment';
import { channel, noteShellVersion } from './channel';
import { showUpdate } from './dialog';
import { noteUpdate } from './known';
import { findRegistration } from './worker';

const STORE_MS = 1200;
const ANSWER_MS = 20_000;

let checking = false;

/** A check started by the user, which always reports its result. */
export async function checkForUpdates(): Promise<void> {
  // A second tap during a check is ignored.
  if (checking) return;
  checking = true;
  try {
    // The await matters: it brings a rejection to the catch below and keeps `checking` set until
    // the answer is in.
    await { ios: askAppStore, 'android-store': openStore, 'android-ota': askShell, web: askSite }[channel()]();
  } catch {
    toast('网络异常，请稍后重试');
  } finally {
    checking = false;
  }
}

const askAppStore = async () => toast('请在 App Store 中检查 Odalen 更新');

async function openStore(): Promise<void> {
  const pkg = ANDROID_APP;
  const shell = plugin('KestroNative');
  if (shell.has('openMarket')) return void (await shell.ask('openMarket', { pkg }));
  try {
    location.href = `market://details?id=${encodeURIComponent(pkg)}`;
  } catch {
    return toast('请到应用市场搜索 Odalen 更新');
  }
  // If the store has opened, the page is hidden by now and no message is needed. The timer isn't
  // awaited, so a new check may start before it fires.
  setTimeout(() => document.hidden || toast('未能打开应用市场，请手动搜索 Odalen 更新'), STORE_MS);
}

async function askShell(): Promise<void> {
  // The time limit keeps a silent shell from blocking later checks through `checking`.
  const info = await within(ANSWER_MS, plugin('KestroNative').ask('checkUpdate'));
  noteShellVersion(info?.current);
  noteUpdate(info?.needsUpdate === true);
  if (info?.needsUpdate) showUpdate('android', info);
  else toast('已是最新版本');
}

async function askSite(): Promise<void> {
  const registration = await findRegistration().catch(() => undefined);
  if (!registration) return toast('已是最新版本');
  await within(ANSWER_MS, registration.update());
  // A build that was found is either still installing or already waiting for its turn.
  const found = Boolean(registration.waiting ?? registration.installing);
  noteUpdate(found);
  if (found) showUpdate('web', {});
  else toast('已是最新版本');
}
