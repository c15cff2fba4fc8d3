// What the shell and the page expect of each other: the objects that the shell injects, its plugins, and at the end the
// events and global names. Every member is optional: older shells lack some, a browser lacks all.

export interface InjectedBridge {
  isAndroid?: boolean;
  isIOS?: boolean;
  /** True when `kestro-native-pcm` events come while the native recorder runs. */
  nativePcmStream?: boolean;

  startRecording?(): Promise<{ id?: string } | undefined>;
  stopRecording?(): Promise<NativeRecordingInfo | undefined>;
  pauseRecording?(): Promise<{ ok?: boolean } | undefined>;
  resumeRecording?(): Promise<{ ok?: boolean } | undefined>;
  cancelRecording?(): Promise<unknown>;
  getCurrentLevel?(): { peak?: number; rms?: number } | undefined;
  getRecordingStatus?(): Promise<NativeRecordingStatus | undefined>;
  startRecordingKeepAlive?(): Promise<unknown>;
  updateRecordingKeepAlive?(notice: { title: string; text: string; ticking: boolean }): Promise<unknown>;
  stopRecordingKeepAlive?(): Promise<unknown>;
  uploadRecording?(
    id: string,
    url: string,
    headers: { [name: string]: string },
    fields: { [name: string]: string },
  ): Promise<{ ok: boolean; status: number; body: string } | undefined>;
  listRecoverable?(): Promise<{ items?: RecoverableSession[] } | undefined>;
  recoverRecording?(id: string): Promise<NativeRecordingInfo | undefined>;
  discardRecording?(id: string): Promise<unknown>;

  pickImportFiles?(): Promise<{ items?: StagedFile[]; rejected?: unknown[] } | undefined>;
  startImportTasks?(ids: string[], apiBase: string, token: string, language: string, generateSummary: boolean): Promise<unknown>;
  listImportTasks?(): Promise<{ items?: NativeImportItem[] } | undefined>;
  cancelImportTask?(id: string): Promise<unknown>;
  retryImportTask?(id: string, token: string): Promise<unknown>;

  notifyResult?(result: { recordId: string; title: string; decisions: number; todos: number }): Promise<unknown>;
  isNetworkAvailable?(): Promise<{ available?: boolean } | undefined>;
  addToCalendar?(entry: { title: string; date: string }): Promise<{ ok?: boolean } | undefined>;
  openAppSettings?(): Promise<unknown>;
  vibrate?(ms: number): Promise<unknown>;
  checkUpdate?(): Promise<UpdateInfo | undefined>;

  // The recording card. A shell that has the first four has a card at all.
  penStatus?(): Answer<PenStatus>;
  penList?(): Answer<{ items?: PenEntry[]; skippedRecording?: number }>;
  /** Fetches files from the card and imports them; answers when that is over. */
  penSync?(names: string[], apiBase: string, token: string, language: string, generateSummary: boolean): Answer<PenSyncResult>;
  /** Begins to search; what it finds stands in the status. */
  penScan?(ms: number): Answer<unknown>;
  penStopScan?(): Answer<unknown>;
  penRequestPermission?(): Answer<{ granted?: boolean }>;
  /** Answers at once; a working link shows in the status. Without an address the shell chooses. */
  penConnect?(address: string): Answer<unknown>;
  penDisconnect?(): Answer<unknown>;
  penForget?(): Answer<unknown>;
  penRename?(name: string): Answer<unknown>;
  /** What the shell knows of the card's files without the card. */
  penLedger?(name: string): Answer<{ items?: { [name: string]: PenLedgerItem } }>;
  /** Lets the shell import what the card streams by itself. */
  penStandby?(apiBase: string, token: string, language: string, generateSummary: boolean): Answer<unknown>;
  penOpenBluetoothSettings?(): Answer<unknown>;
}

/** Some shells answer at once, some later. */
type Answer<Result> = Promise<Result | undefined> | Result | undefined;

export type PenLink = 'idle' | 'scanning' | 'connecting' | 'ready' | 'disconnected';

/** How the recording card is doing. A missing number counts as 0, a missing text as "". */
export interface PenStatus {
  state?: PenLink | '';
  /** The last error; it stays until something succeeds. */
  error?: string;
  syncingName?: string;
  syncReceived?: number;
  syncTotal?: number;
  syncDone?: number;
  syncTotalCount?: number;
  /** The file that the card records and streams at this moment. */
  realtimeName?: string;
  realtimeReceived?: number;
  /** A stream that the loss of the link has cut. */
  interruptedName?: string;
  interruptedBytes?: number;
  skippedRecording?: number;
  devices?: PenDevice[];
  paired?: PenPairing | null;
  supportsBattery?: boolean;
  battery?: number;
  supportsStorage?: boolean;
  storageFree?: number;
  storageTotal?: number;
  supportsFirmwareVersion?: boolean;
  firmware?: string;
  supportsSerialNumber?: boolean;
  serialNumber?: string;
}

export interface PenDevice {
  address: string;
  name?: string;
  /** Strength of the signal in dBm. */
  rssi?: number;
}

export interface PenPairing {
  address: string;
  name?: string;
  lastConnectedAt?: number;
}

/** A recording on the card. */
export interface PenEntry {
  name: string;
  size: number;
  durationMs: number;
  synced: boolean;
}

export interface PenSyncResult {
  started?: unknown[];
  failed?: { message?: string }[];
}

export interface PenLedgerItem {
  import_id?: string;
  /** "note" for what was recorded with the voice key. */
  pen_kind?: string | null;
  size_bytes?: number;
  duration_ms?: number;
}

/** The shell's answer to whether there is a newer package of the app. */
export interface UpdateInfo {
  needsUpdate?: boolean;
  /** The installed version, and its number. */
  current?: string;
  currentCode?: number;
  /** The offered version. */
  latest?: string;
  versionName?: string;
  notes?: string;
  /** Where the package can be downloaded. */
  url?: string;
  /** A text that is ready to be shown, or bytes. */
  size?: string | number;
  date?: string;
  published_at?: string;
  releasedAt?: string;
  /** Either makes the update one that can't be put off. */
  force?: boolean;
  mandatory?: boolean;
}

/** How far the shell has got with the download of a package. */
export interface DownloadStatus {
  failed?: boolean;
  done?: boolean;
  apkReady?: boolean;
  /** Missing or negative while the size isn't known. */
  percent?: number;
  /** Bytes. */
  soFar?: number;
}

/** The shell's report of a finished native recording; a missing number counts as 0. */
export interface NativeRecordingInfo {
  id?: string;
  uri?: string;
  path?: string;
  ext?: string;
  mimeType?: string;
  durationSec?: number;
  sizeBytes?: number;
  peakAbs?: number;
  peakDb?: number;
  rmsDb?: number;
  isSilent?: boolean;
  captureRecovered?: boolean;
  segmentCount?: number;
  sampleRate?: number;
  clippingRatio?: number;
  zeroRatio?: number;
}

export interface NativeRecordingStatus {
  recording?: boolean;
  paused?: boolean;
  session?: { durationSec?: number; sampleRate?: number; channels?: number };
}

export interface RecoverableSession extends NativeRecordingInfo {
  id: string;
  state?: 'recording' | 'paused' | 'paused_storage' | 'interrupted' | 'finalizing' | 'ready';
  title?: string;
  startedAt?: number;
  finalizeAttempts?: number;
  lastFinalizeError?: string;
  qualityMetricsAvailable?: boolean;
}

export interface StagedFile {
  id: string;
  name: string;
  size: number;
  mime: string;
  createdAt?: number;
}

export interface NativeImportItem extends StagedFile {
  state: string;
  progress?: number;
  recordId?: string | null;
  clientRef?: string;
  sourceKind?: string;
  retryable?: boolean;
  errorCategory?: string;
  errorMessage?: string;
}

/** The second injected object; its calls are synchronous and answer in text. */
export interface AndroidBridge {
  versionSync?(): string;
  versionCodeSync?(): number;
  getCurrentLevel?(): string;
}

/** Plugins registered with the shell's bridge. */
export interface NativePlugins {
  KestroNative: {
    setBackupItem?(item: { key: string; value: string }): Promise<unknown>;
    getBackupBundle?(): Promise<{ [key: string]: string } | undefined>;
    getRawCapture?(): Promise<{ value?: string } | undefined>;
    openAppSettings?(): Promise<unknown>;
    setRawCapture?(flag: { value: string }): Promise<unknown>;
    /** Writes into the phone's downloads. */
    saveFile?(file: { base64: string; filename: string; mime: string }): Promise<{ path?: string }>;
    checkUpdate?(): Promise<UpdateInfo | undefined>;
    /** Opens the app's page in the phone's app market. */
    openMarket?(app: { pkg: string }): Promise<unknown>;
    triggerSelfUpdate?(call: { cbId: string }): Promise<unknown>;
    getOtaStatus?(): Promise<DownloadStatus | undefined>;
    cancelUpdate?(): Promise<unknown>;
    installUpdate?(): Promise<unknown>;
  };
  OneKey: {
    isAvailable?(): Promise<{ available?: boolean }>;
    login?(): Promise<{ token?: string }>;
  };
  App: {
    addListener?(event: 'backButton', handler: () => void): unknown;
    minimizeApp?(): Promise<unknown>;
    exitApp?(): Promise<unknown>;
  };
  StatusBar: {
    setOverlaysWebView?(options: { overlay: boolean }): Promise<unknown>;
    setBackgroundColor?(options: { color: string }): Promise<unknown>;
    setStyle?(options: { style: string }): Promise<unknown>;
  };
  AudioRoute: { [operation: string]: ((...args: unknown[]) => Promise<unknown>) | undefined };
}

/** Audio that the shell streams: its own microphone's, or the recording card's ("pen"). */
export interface NativePcmEvent {
  /** 16-bit mono samples. */
  pcmBase64?: string;
  sampleRate?: number;
  source?: string;
}

export interface NativeWarning {
  code?: string;
  message?: string;
}

export type OneKeyAnswer = string | { token?: string; error?: unknown } | null;

declare global {
  /** The shell dispatches these on the page's window. */
  interface WindowEventMap {
    'kestro-native-pcm': CustomEvent<NativePcmEvent | undefined>;
    'kestro-native-warning': CustomEvent<NativeWarning | null>;
    'kestro-native-network': CustomEvent<{ available?: boolean; trigger?: string }>;
    /** The carrier's answer, on shells without the plugin `OneKey`. */
    'kestro:onekey-token': CustomEvent<OneKeyAnswer>;
    /** The injected objects have come. */
    'kestrix:bridge-ready': Event;
  }
  interface Window {
    // The page publishes these for the shell.

    /** "mark", "pause" or "finish", from the notification of a running recording and from the lock screen. */
    __recActionHandler(action: string): void;
    /** Actions that came before the page was ready. */
    __recActionPending?: string[];
    /** The record of a result notification that was tapped before the page was ready. */
    __recOpenPending?: string | null;

    // The shell sets these.

    KestroNative?: InjectedBridge;
    AndroidNative?: AndroidBridge;
    Capacitor?: {
      isNativePlatform?(): boolean;
      getPlatform?(): string;
      convertFileSrc?(path: string): string;
      Plugins?: Partial<NativePlugins>;
    };
    __KESTRO_API_BASE__?: string;
    __KESTRO_NATIVE?: string;
    __KESTRO_NATIVE_MODEL?: string;
    __KESTRO_NATIVE_OS_VERSION?: string;
    __KESTRO_APP_VERSION?: string;
    /** Opens the carrier's sign-in on shells without the plugin; the answer is an event. */
    __kxInvokeNativeOneKey?: () => void;
  }
}
