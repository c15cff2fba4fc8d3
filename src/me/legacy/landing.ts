/*
 * Reads the newest version from a manifest, shows it beside a download button and links the button
 * to the package. A HEAD request decides between the site's own file and an address elsewhere.
 */
import { $ } from '../../core';
import { fetchFile } from '../../net';
import { ANDROID_MIRROR } from '../deployment';

const FOLDER = '/kestrix/assets/apk/';
const MOST_NOTES = 60;

interface Manifest {
  versionName?: string;
  apkUrl?: string;
  notes?: string;
}

/** Links the landing page's download button to the newest package. After a failure, the button stays as it was. */
export async function fillDownload(button: HTMLAnchorElement): Promise<void> {
  const label = $('#kestro-hero-download-ver');
  if (!label || new URLSearchParams(location.search).get('embed') === 'android' || navigator.userAgent.includes('KestrixAndroid')) return;
  // The time makes the address new for each request, so a cached manifest can't answer it.
  const response = await fetchFile(`${FOLDER}update.json?_=${Date.now()}`, { cache: 'no-cache' });
  const { versionName, apkUrl, notes } = (await response.json()) as Manifest;
  // The version becomes part of an address.
  if (!versionName || !/^[\d.]+$/.test(versionName)) return;
  label.textContent = `v${versionName}`;

  const file = `kestrix-v${versionName}.apk`;
  // An address from the manifest counts only with https. Otherwise the mirror is used, if one is
  // set.
  const elsewhere = apkUrl?.startsWith('https://') ? apkUrl : ANDROID_MIRROR && ANDROID_MIRROR + file;
  const found = await fetchFile(FOLDER + file, { method: 'HEAD' }).catch(() => undefined);
  // Version 1.2.0 gives `/kestrix/assets/apk/kestrix-v1.2.0.apk` if the site has that file.
  const address = found?.ok ? FOLDER + file : elsewhere;
  if (address) button.href = address;
  if (found && address) button.download = file;

  const hint = $('#kestro-hero-dl-hint');
  if (hint && notes) hint.textContent = `Android 8.0+ · v${versionName} · ${notes.slice(0, MOST_NOTES)}`;
}
