export { rememberRawCapture, wantsRawCapture } from './microphone';
export { listenToShell } from './native-pcm';
export { beginSound, endSound } from './one-sound';
export { openMicrophone } from './open-microphone';
export { peakOf, type Pcm } from './pcm';
export { capturePcm } from './pcm-capture';
export { installDurationRepair, repairDuration } from './recorded-duration';
export { NEAR_SPEECH, SpeechLevel, type ZeroGate } from './speech-level';
