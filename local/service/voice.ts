import { spawn } from 'node:child_process';
import { silence } from './silence';

/** A WAV file of the spoken text, or of silence where `espeak-ng` isn't installed. */
export function voiceOf(text: string, language: string): Promise<Buffer> {
  return new Promise((resolve) => {
    const voice = /^[a-z]{2}$/.test(language) ? language.replace('zh', 'cmn') : 'cmn';
    const speaker = spawn('espeak-ng', ['-v', voice, '--stdin', '--stdout']);
    const sound: Buffer[] = [];
    speaker.stdout.on('data', (piece: Buffer) => sound.push(piece));
    speaker.on('error', () => resolve(silence(1)));
    speaker.on('close', (code) => resolve(code === 0 && sound.length > 0 ? Buffer.concat(sound) : silence(1)));
    speaker.stdin.on('error', () => undefined).end(text);
  });
}
