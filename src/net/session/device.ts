/*
 * Describes the device for sign-in calls and for the device report. Values that the native shell
 * has put on `window` come first, and what they leave empty is read out of the user agent. The id
 * joins a hash of browser traits with a random number; once stored it is only read back, so later
 * changes of the traits don't alter it.
 */
import { shellPlatform } from '../../shell';
import { asText } from '../list-of';
import { loadItem, saveItem } from '../storage';

// Device data of the sign-in calls. Collected only for these calls and with a stored token, so never before consent.

export interface DeviceInfo {
  fingerprint: string;
  platform: string;
  app_version: string;
  model?: string;
  os_version?: string;
}

export function buildDeviceBody(): DeviceInfo {
  return {
    fingerprint: computeFingerprint(),
    platform: detectPlatform(),
    app_version: asText(window.__KESTRO_APP_VERSION) || 'h5-1',
    model: asText(window.__KESTRO_NATIVE_MODEL).slice(0, 80) || modelOf(navigator.userAgent),
    os_version: asText(window.__KESTRO_NATIVE_OS_VERSION).slice(0, 40) || systemOf(navigator.userAgent),
  };
}

/** The installation's id, which never changes, not even after signing out. */
export function computeFingerprint(): string {
  const stored = loadItem('kestro_dfp');
  // An id made below has 21 characters, so it passes this check; a shorter entry than 12 is
  // replaced.
  if (stored && stored.length >= 12) return stored;
  // Padding keeps the length fixed: 255 becomes "000000ff".
  const hex = (value: number) => value.toString(16).padStart(8, '0');
  // The random half tells apart devices whose traits, and so whose hashes, are the same.
  const id = `kfp_${hex(hash(deviceTraits()))}_${hex(Math.floor(Math.random() * 0xffff_ffff))}`;
  saveItem('kestro_dfp', id);
  return id;
}

function deviceTraits(): string {
  const { userAgent, language, hardwareConcurrency, platform } = navigator;
  const traits = [
    userAgent,
    language,
    `${screen.width}x${screen.height}`,
    new Date().getTimezoneOffset(),
    hardwareConcurrency || 0,
    platform || '',
  ];
  const drawn = drawnTrait();
  return [...traits, ...(drawn ? [drawn] : [])].join('|');
}

/**
 * Fonts and smoothing differ between devices, and the encoded image with them. Without a 2D
 * context, the first use of `pen` throws, and the trait is left out.
 */
function drawnTrait(): string | undefined {
  try {
    const canvas = document.createElement('canvas');
    canvas.width = 80;
    canvas.height = 30;
    const pen = canvas.getContext('2d')!;
    pen.textBaseline = 'top';
    pen.font = '14px Arial';
    pen.fillStyle = '#0c0';
    pen.fillText('kestrix-fp', 2, 2);
    pen.strokeStyle = '#c00';
    pen.arc(40, 20, 8, 0, Math.PI * 2);
    pen.stroke();
    return canvas.toDataURL().slice(-64);
  } catch {
    return undefined;
  }
}

/** FNV-1a hash over UTF-16 code units. */
function hash(text: string): number {
  let value = 2_166_136_261;
  // `Math.imul` keeps the low 32 bits exactly; an ordinary product could exceed 2^53 and be
  // rounded.
  for (let index = 0; index < text.length; index++) value = Math.imul(value ^ text.charCodeAt(index), 16_777_619);
  // Makes the signed result unsigned, as a minus sign would otherwise get into the hex digits.
  return value >>> 0;
}

export function detectPlatform(): string {
  return asText(window.__KESTRO_NATIVE) || shellPlatform() || platformOf(navigator.userAgent);
}

export function platformOf(userAgent: string): string {
  const agent = userAgent.toLowerCase();
  // Comes before Android, so that an agent which names both counts as harmony.
  if (/harmonyos|openharmony|arkweb/.test(agent)) return 'harmony';
  if (agent.includes('android')) return 'android';
  if (/iphone|ipad|ipod/.test(agent)) return 'ios';
  return agent.includes('electron') ? 'desktop' : 'web';
}

export function modelOf(userAgent: string): string | undefined {
  // The pattern with "Build/" must come first: for "Android 14; SM-S921U Build/UP1A.2)" it finds
  // "SM-S921U", while the next one would take the build along.
  const found = /Android[^;)]*;\s*([^)]*?)\s+Build\//.exec(userAgent)
    ?? /Android[^;)]*;\s*([^;)]*)\)/.exec(userAgent)
    ?? /(iPhone)/.exec(userAgent) ?? /(iPad)/.exec(userAgent) ?? /(iPod)/.exec(userAgent)
    ?? /HarmonyOS[^;)]*;\s*([^;)]*)\)/.exec(userAgent);
  return found?.[1]!.trim().slice(0, 80) || undefined;
}

/**
 * The first match wins, and its group is the version. "like Mac OS X)" in an iPhone's agent has no
 * number after it, so it doesn't count as macOS.
 */
const SYSTEMS: [RegExp, string][] = [
  [/Android\s+(\d+(?:\.\d+)*)/, 'Android'],
  [/CPU (?:iPhone )?OS\s+(\d+(?:_\d+)*)/, 'iOS'],
  [/HarmonyOS\s+(\d+(?:\.\d+)*)/, 'HarmonyOS'],
  [/Windows NT\s+(\d+\.\d+)/, 'Windows'],
  [/Mac OS X\s+(\d+(?:_\d+)*)/, 'macOS'],
];

export function systemOf(userAgent: string): string | undefined {
  for (const [pattern, name] of SYSTEMS) {
    const version = pattern.exec(userAgent)?.[1];
    if (version) return `${name} ${version.replaceAll('_', '.')}`;
  }
  return undefined;
}
