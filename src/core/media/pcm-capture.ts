import { keepRunning } from './keep-running';
import batcher from './pcm-batcher.js?raw';
import { toPcm, type Pcm } from './pcm';

export interface PcmCapture {
  /** What the frames really have: 16000 where the device allows it. */
  sampleRate: number;
  path: 'worklet' | 'script';
  /** "suspended" until the page may play audio; the first touch starts it then. */
  state(): AudioContextState;
  /** Resolves when all that was captured until now has been handed over, however far behind a busy page is. */
  delivered(): Promise<void>;
}

const WANTED_RATE = 16_000;
/** In an engine that closes sooner, a worklet never ends. */
const WORKLET_ENDS_MS = 50;

/**
 * Delivers a microphone's audio in frames of about 100 ms until the signal aborts. The stream stays the caller's;
 * it is never stopped here. Fails with the signal's reason when that aborts first.
 */
export async function capturePcm(microphone: MediaStream, onFrame: (frame: Pcm, sampleRate: number) => void, signal: AbortSignal): Promise<PcmCapture> {
  signal.throwIfAborted();
  const { context, source } = listenTo(microphone);
  signal.addEventListener('abort', () => setTimeout(() => context.close(), WORKLET_ENDS_MS), { once: true });
  keepRunning(context, signal);
  const waiting: (() => void)[] = [];
  const deliver = (samples: Float32Array) => {
    if (samples.length === 0) waiting.shift()?.();
    else if (!signal.aborted) onFrame(toPcm(samples), context.sampleRate);
  };
  const worklet = await throughWorklet(context, source, deliver);
  const letGo = () => {
    if (!worklet) return;
    // One that never ends keeps its engine alive, and all that listened to it: the words of a whole talk.
    source.disconnect();
    worklet.port.postMessage('end');
    worklet.port.onmessage = null;
  };
  signal.addEventListener('abort', letGo, { once: true });
  if (signal.aborted) letGo();
  signal.throwIfAborted();
  if (!worklet) throughScript(context, source, deliver);
  return {
    sampleRate: context.sampleRate,
    path: worklet ? 'worklet' : 'script',
    state: () => context.state,
    delivered: () => new Promise((resolve) => {
      waiting.push(resolve);
      worklet?.port.postMessage('delivered');
    }),
  };
}

/** Some devices refuse 16 kHz, and some only once the microphone is connected; those give their own rate. */
function listenTo(microphone: MediaStream) {
  const open = (options?: AudioContextOptions) => {
    const context = new AudioContext(options);
    try {
      return { context, source: context.createMediaStreamSource(microphone) };
    } catch (error) {
      void context.close();
      throw error;
    }
  };
  try {
    return open({ sampleRate: WANTED_RATE });
  } catch {
    return open();
  }
}

type Deliver = (samples: Float32Array) => void;

async function throughWorklet(context: AudioContext, source: AudioNode, deliver: Deliver): Promise<AudioWorkletNode | undefined> {
  if (!context.audioWorklet) return undefined;
  const address = URL.createObjectURL(new Blob([batcher], { type: 'text/javascript' }));
  try {
    await context.audioWorklet.addModule(address);
    const node = new AudioWorkletNode(context, 'pcm-sender');
    node.port.onmessage = ({ data }: MessageEvent<Float32Array>) => deliver(data);
    source.connect(node);
    return node;
  } catch {
    return undefined;
  } finally {
    URL.revokeObjectURL(address);
  }
}

function throughScript(context: AudioContext, source: AudioNode, deliver: Deliver): void {
  const node = context.createScriptProcessor(4096, 1, 1);
  node.onaudioprocess = ({ inputBuffer }) => {
    deliver(inputBuffer.getChannelData(0));
    deliver(new Float32Array(0));
  };
  // It only runs while it leads somewhere; what it puts out is silence.
  source.connect(node).connect(context.destination);
}
