export { SpeechSocket, type SpeechEvents, type SpeechTask } from './speech-socket';
