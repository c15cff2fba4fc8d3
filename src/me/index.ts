/*
 * Connects the account features with the rest of the program. It publishes functions for the
 * window, defines two app operations, and starts the updates, the vocabulary and the tidying of
 * the local profile copy. Most screens are imported when they are opened, so starting up doesn't
 * load their code. Other features join the Me page through a shared array and an event that asks
 * an open page to repaint.
 */
import { $, App, define, emit, opener, publish } from '../core';
import { fetched } from '../core/legacy';
import { saveFile } from '../core/device/save-file';
import { hasUnsent, loadTokens } from '../net';
import type { Format } from './export/files';
import { tidyExtras } from './extras';
import { chooseHeardLanguage, setHeardLanguage, type HeardLanguage } from './heard-language';
import { reopenOnReturn } from './settings/reopen';
import { installUpdates } from './updates';
import { when } from './updates/quiet';
import { installVocabulary, ownVocabulary } from './vocabulary';

export { chooseHeardLanguage, heardLanguage } from './heard-language';
export { refreshProfile } from './profile';
export { row, switchRow } from './rows';

declare module '../core/app' {
  interface AppOperations {
    _openTranscribeLangSheet(): void;
    _setTranscribeLang(language: HeardLanguage): Promise<void>;
  }
}

declare module '../core/events' {
  interface AppEvents {
    'me-group-added': void;
  }
}

declare global {
  interface Window {
    kxOpenEditProfile(): void;
    kxContactSupport(): void;
    kxReportContent(recordId?: string): void;
    __kxOpenDataExport(): void;
    /** Redraws the account wherever it is displayed. */
    __kxMeSyncAcct(): void;
    kxOpenAccountPanel(): Promise<void>;
    kxOpenDownloadCenter(): Promise<void>;
    __odSaveExport(content: Blob, filename: string, type: string): Promise<{ path?: string }>;
    /** Reopens a settings page when the user returns to the Me page. */
    __odMeAfterReturn: typeof reopenOnReturn;
    __kxLoadVocab(): Promise<void>;
    __odExportAllJson(): Promise<unknown>;
    __odExportAllMarkdown(): Promise<unknown>;
  }
}

/** Draws a group of rows into `host`, and updates it until the signal ends. */
type MeGroup = (host: HTMLElement, signal: AbortSignal) => void;

/**
 * Only append to this array. An open Me page matches groups to their places by index and remembers
 * how many it has drawn, so inserting or removing one would mix them up.
 */
export const meGroups: MeGroup[] = [];

/** Adds a group of another feature to the Me page, above the settings. */
export function addToMePage(group: MeGroup): void {
  // The group must be in the array before the event, because the page reads the array when it
  // repaints.
  meGroups.push(group);
  emit('me-group-added');
}

const exportAll = async (format: Format) => (await import('./export/files')).exportData({ format });

export function installMe(): void {
  publish({
    kxOpenEditProfile: opener(() => import('./edit-profile').then(({ openEditProfile }) => openEditProfile)),
    kxContactSupport: opener(() => import('./support').then(({ contactSupport }) => contactSupport)),
    kxReportContent: opener(() => import('./support').then(({ reportContent }) => reportContent)),
    __kxOpenDataExport: opener(() => import('./export/export-sheet').then(({ openDataExport }) => openDataExport)),
    // Carries no data: listeners read the stored user themselves, so a caller has to store a
    // changed user first.
    __kxMeSyncAcct: () => emit('profile-changed'),
    kxOpenAccountPanel: fetched(() => import('./legacy/panel').then(({ openAccountPanel }) => openAccountPanel)),
    kxOpenDownloadCenter: fetched(() => import('./legacy/install-centre').then(({ openInstallCentre }) => openInstallCentre)),
    // The path is a default. If the result of `saveFile` has its own path, that one replaces it,
    // because it is spread later. The new Blob gives the content the type that the caller asked
    // for.
    __odSaveExport: async (content, filename, type) => ({ path: '下载', ...(await saveFile(new Blob([content], { type }), filename)) }),
    __odMeAfterReturn: reopenOnReturn,
    __kxLoadVocab: () => ownVocabulary().load(),
    __odExportAllJson: () => exportAll('json'),
    __odExportAllMarkdown: () => exportAll('md'),
  });
  define({ _openTranscribeLangSheet: () => chooseHeardLanguage(() => undefined), _setTranscribeLang: setHeardLanguage });
  installUpdates();
  installVocabulary();
  // Without a signed-in user this changes nothing, since it rewrites a copy only where the user
  // has the same field.
  tidyExtras();
  // A reload would lose a recording that couldn't be stored, and its upload needs a session: so the sign-in can't wait for one.
  const isHeldUp = () => !loadTokens().access && !App.recording && hasUnsent();
  // The condition is passed uncalled, so tokens, recording and unsent data are read when it is
  // evaluated, not when the listener is added.
  addEventListener('kestro-auth-expired', () => when(isHeldUp, () => void import('./account-end').then(({ showSignIn }) => showSignIn())));
  const download = $<HTMLAnchorElement>('#kestro-hero-download');
  if (download) void import('./legacy/landing').then(({ fillDownload }) => fillDownload(download)).catch(() => undefined);
}
