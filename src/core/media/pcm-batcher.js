// Runs on the audio thread: joins the short render blocks of one channel, and posts them to the page. Bundled as text, so
// that it is available offline.
const BATCH_SAMPLES = 1600;

class PcmBatcher extends AudioWorkletProcessor {
  constructor() {
    super();
    this.blocks = [];
    this.length = 0;
    this.asked = 0;
    this.ended = false;
    this.port.onmessage = ({ data }) => {
      if (data === 'end') this.ended = true;
      // The page asks for an empty batch after all sound until now.
      else this.asked++;
    };
  }

  process([input]) {
    if (this.ended) return false;
    const channel = input[0];
    if (!channel) return true;
    // The engine reuses the block.
    this.blocks.push(channel.slice());
    this.length += channel.length;
    if (this.length >= BATCH_SAMPLES) this.post();
    return true;
  }

  post() {
    const batch = new Float32Array(this.length);
    let at = 0;
    for (const block of this.blocks) {
      batch.set(block, at);
      at += block.length;
    }
    this.port.postMessage(batch, [batch.buffer]);
    this.blocks = [];
    this.length = 0;
    for (; this.asked > 0; this.asked--) this.port.postMessage(new Float32Array(0));
  }
}

registerProcessor('pcm-sender', PcmBatcher);
