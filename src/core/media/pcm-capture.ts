import { keepRunning } from './keep-running';
import batcher from './pcm-batcher.js?raw';
import { toPcm, type Pcm } from './pcm';

interface PcmCapture {
  /** The real rate of the frames: 16000 where the device supports it. */
  sampleRate: number;
  path: 'worklet' | 'script';
  /** "suspended" until a user gesture allows audio. */
  state(): AudioContextState;
  /** Resolves when all sound until now has been passed to `onFrame`, which a busy page may delay. */
  delivered(): Promise<void>;
}

const WANTED_RATE = 16_000;
/** A worklet needs this time to end: in a context that closes sooner, it stays in memory. */
const WORKLET_ENDS_MS = 50;

/**
 * Passes a microphone's sound to `onFrame` in frames of about 100 ms, until the signal aborts. Never stops the stream, which
 * belongs to the caller. Rejects with the signal's reason when that aborts before the start.
 */
export async function capturePcm(
  microphone: MediaStream,
  onFrame: (frame: Pcm, sampleRate: number) => void,
  signal: AbortSignal,
): Promise<PcmCapture> {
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
  const endWorklet = () => {
    if (!worklet) return;
    // A worklet that never ends keeps its context and all listeners in memory.
    source.disconnect();
    worklet.port.postMessage('end');
    worklet.port.onmessage = null;
  };
  signal.addEventListener('abort', endWorklet, { once: true });
  if (signal.aborted) endWorklet();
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

/** Connects the microphone at 16 kHz, or at the device's own rate where that is refused, sometimes only by the connection. */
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
  // The node only runs while it is connected. Its output is silent.
  source.connect(node).connect(context.destination);
}
