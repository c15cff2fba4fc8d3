// The interface between the shell and the page: the injected objects, the plugins, and at the end the events and global
// names. Every member is optional: older shells lack some, and a browser lacks all.

export interface InjectedBridge {
  isAndroid?: boolean;
  isIOS?: boolean;
  /** The shell sends `kestro-native-pcm` events during a native recording. */
  nativePcmStream?: boolean;

  startRecording?(): Answer<{ id?: string }>;
  stopRecording?(): Answer<NativeRecordingInfo>;
  pauseRecording?(): Answer<{ ok?: boolean }>;
  resumeRecording?(): Answer<{ ok?: boolean }>;
  cancelRecording?(): Answer<unknown>;
  /** Answers without a promise. */
  getCurrentLevel?(): { peak?: number; rms?: number } | null | undefined;
  getRecordingStatus?(): Answer<NativeRecordingStatus>;
  startRecordingKeepAlive?(): Answer<unknown>;
  updateRecordingKeepAlive?(notice: { title: string; text: string; ticking: boolean }): Answer<unknown>;
  stopRecordingKeepAlive?(): Answer<unknown>;
  uploadRecording?(
    id: string,
    url: string,
    headers: { [name: string]: string },
    fields: { [name: string]: string },
  ): Answer<{ ok: boolean; status: number; body: string }>;
  /** The recordings that are unfinished or wait for their upload. Those that have been uploaded are left out. */
  listRecoverable?(): Answer<{ ok?: boolean; items?: RecoverableSession[] }>;
  recoverRecording?(id: string): Answer<NativeRecordingInfo>;
  discardRecording?(id: string): Answer<unknown>;

  pickImportFiles?(): Answer<{ items?: StagedFile[]; rejected?: unknown[] }>;
  startImportTasks?(ids: string[], apiBase: string, token: string, language: string, generateSummary: boolean): Answer<unknown>;
  listImportTasks?(): Answer<{ items?: NativeImportItem[] }>;
  cancelImportTask?(id: string): Answer<unknown>;
  retryImportTask?(id: string, token: string): Answer<unknown>;

  notifyResult?(result: { recordId: string; title: string; decisions: number; todos: number }): Answer<unknown>;
  isNetworkAvailable?(): Answer<{ available?: boolean }>;
  addToCalendar?(entry: { title: string; date: string }): Answer<{ ok?: boolean }>;
  openAppSettings?(): Answer<unknown>;
  vibrate?(ms: number): Answer<unknown>;
  checkUpdate?(): Answer<UpdateInfo>;

  // The recording card.
  penStatus?(): Answer<PenStatus>;
  penList?(): Answer<{ items?: PenEntry[]; skippedRecording?: number }>;
  /** Fetches files from the card and imports them. Resolves at the end of the transfer. */
  penSync?(names: string[], apiBase: string, token: string, language: string, generateSummary: boolean): Answer<PenSyncResult>;
  /** Starts a search, whose results appear in the status. */
  penScan?(ms: number): Answer<unknown>;
  penStopScan?(): Answer<unknown>;
  penRequestPermission?(): Answer<{ granted?: boolean }>;
  /** Resolves at once; the status reports the connection. */
  penConnect?(address: string): Answer<unknown>;
  penDisconnect?(): Answer<unknown>;
  penForget?(): Answer<unknown>;
  penRename?(name: string): Answer<unknown>;
  /** The shell's own list of the card's files, available without a connection. */
  penLedger?(name: string): Answer<{ items?: { [name: string]: PenLedgerItem } }>;
  /**
   * Called again and again with what imports need. When a stream of the card ends, the shell imports what it has received, but
   * nothing while the token is empty.
   */
  penStandby?(apiBase: string, token: string, language: string, generateSummary: boolean): Answer<unknown>;
  penOpenBluetoothSettings?(): Answer<unknown>;
}

/** Some shells return the result directly, others a promise. `Door` makes one of both. */
type Answer<Result> = Promise<Result | null | undefined> | Result | null | undefined;

export type PenLink = 'idle' | 'scanning' | 'connecting' | 'ready' | 'disconnected';

/** The status of the recording card. A missing number counts as 0, a missing text as "". */
export interface PenStatus {
  state?: PenLink | '';
  /** The last error, reported until a later success. */
  error?: string;
  syncingName?: string;
  syncReceived?: number;
  syncTotal?: number;
  syncDone?: number;
  syncTotalCount?: number;
  /** The name of the file that the card is recording and streaming. */
  realtimeName?: string;
  realtimeReceived?: number;
  /** The name of a stream that was interrupted by a lost connection. */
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
  /** Signal strength in dBm. */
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
  /** "note" for a voice note. */
  pen_kind?: string | null;
  size_bytes?: number;
  duration_ms?: number;
}

/** The shell's answer about a newer version of the app. */
export interface UpdateInfo {
  needsUpdate?: boolean;
  /** The installed version and its build number. */
  current?: string;
  currentCode?: number;
  /** The offered version. */
  latest?: string;
  versionName?: string;
  notes?: string;
  /** The download address of the package. */
  url?: string;
  /** A text to show, or a number of bytes. */
  size?: string | number;
  date?: string;
  published_at?: string;
  releasedAt?: string;
  /** Either flag makes the update mandatory. */
  force?: boolean;
  mandatory?: boolean;
}

/** The progress of the download of a package. */
export interface DownloadStatus {
  failed?: boolean;
  done?: boolean;
  apkReady?: boolean;
  /** Missing or negative while the size is unknown. */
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
  startedAt?: number;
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

/** The older injected object. Its calls are synchronous and return text. */
export interface AndroidBridge {
  versionSync?(): string;
  versionCodeSync?(): number;
  getCurrentLevel?(): string;
}

/** Plugins registered with the shell's bridge. */
export interface NativePlugins {
  KestroNative: {
    setBackupItem?(item: { key: string; value: string }): Answer<unknown>;
    getBackupBundle?(): Answer<{ [key: string]: string }>;
    getRawCapture?(): Answer<{ value?: string }>;
    openAppSettings?(): Answer<unknown>;
    setRawCapture?(flag: { value: string }): Answer<unknown>;
    /** Saves a file to the phone's downloads. */
    saveFile?(file: { base64: string; filename: string; mime: string }): Answer<{ path?: string }>;
    checkUpdate?(): Answer<UpdateInfo>;
    /** Opens the app's page in the phone's app store. */
    openMarket?(app: { pkg: string }): Answer<unknown>;
    triggerSelfUpdate?(call: { cbId: string }): Answer<unknown>;
    getOtaStatus?(): Answer<DownloadStatus>;
    cancelUpdate?(): Answer<unknown>;
    installUpdate?(): Answer<unknown>;
  };
  OneKey: {
    isAvailable?(): Answer<{ available?: boolean }>;
    login?(): Answer<{ token?: string }>;
  };
  App: {
    addListener?(event: 'backButton', handler: () => void): unknown;
    minimizeApp?(): Answer<unknown>;
    exitApp?(): Answer<unknown>;
  };
  StatusBar: {
    setOverlaysWebView?(options: { overlay: boolean }): Answer<unknown>;
    setBackgroundColor?(options: { color: string }): Answer<unknown>;
    setStyle?(options: { style: string }): Answer<unknown>;
  };
  AudioRoute: AudioRoute;
}

export interface AudioRoute {
  listAudioDevices?(): Answer<{ hasHeadset?: boolean; outputs?: { kind?: string; name?: string }[] }>;
  setPlaybackRoute?(route: { route: 'headset' }): Answer<unknown>;
  requestBluetoothPermission?(): Answer<unknown>;
  startSco?(): Answer<unknown>;
  stopSco?(): Answer<unknown>;
  addListener?(
    event: 'audioDeviceChanged',
    handler: (change: { degraded?: boolean; hasHeadset?: boolean }) => void,
  ): Answer<{ remove?(): unknown }>;
}

/** Audio streamed by the shell, from its own microphone or from the recording card (source "pen"). */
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
    /** The carrier's answer, on shells without the `OneKey` plugin. */
    'kestro:onekey-token': CustomEvent<OneKeyAnswer>;
    /** The shell has injected its objects. */
    'kestrix:bridge-ready': Event;
  }
  interface Window {
    // The page publishes these for the shell.

    /** Handles "mark", "pause" or "finish", from the notification of a running recording or the lock screen. */
    __recActionHandler(action: string): void;
    /** Actions from the time before the page was ready. */
    __recActionPending?: string[];
    /** The shell sets it to the record id of a notification that was tapped. A running page opens the recording at once. */
    __recOpenPending?: string | null;

    // The shell sets these.

    /** Replaces the plugin of the same purpose. */
    __odAudioRouteBridge?: AudioRoute;

    KestroNative?: InjectedBridge;
    AndroidNative?: AndroidBridge;
    Capacitor?: {
      isNativePlatform?(): boolean;
      getPlatform?(): string;
      convertFileSrc?(path: string): string;
      Plugins?: Partial<NativePlugins>;
    };
    __KESTRO_API_BASE__?: string;
    __KESTRO_NATIVE?: string | number;
    __KESTRO_NATIVE_MODEL?: string | number;
    __KESTRO_NATIVE_OS_VERSION?: string | number;
    __KESTRO_APP_VERSION?: string | number;
    /** Opens the carrier's sign-in on shells without the plugin. The answer is an event. */
    __kxInvokeNativeOneKey?: () => void;
  }
}
