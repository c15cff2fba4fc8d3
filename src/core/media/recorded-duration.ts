// Audio recorded in a page is written as a stream, so its file doesn't say how long it is, and players show a dead
// progress bar. Seeking far past the end makes the engine read to the end and learn the length.

const FAR_AWAY_SEC = 10_000_000;
/** Nothing that deserves a progress bar is this short. */
const SHORTEST_SEC = 0.3;

const underRepair = new WeakSet<HTMLMediaElement>();

/** Lets a player find out its real length; one that knows it is left alone. To be called once its metadata are there. */
export function repairDuration(audio: HTMLMediaElement): void {
  const known = Number.isFinite(audio.duration) && audio.duration > SHORTEST_SEC;
  if (known || underRepair.has(audio)) return;
  underRepair.add(audio);
  const position = audio.currentTime;
  const learnt = () => {
    if (!Number.isFinite(audio.duration) || audio.duration <= 0) return;
    finish();
    // Elsewhere by now: the user has chosen a place meanwhile.
    if (audio.currentTime > audio.duration - SHORTEST_SEC) audio.currentTime = position;
  };
  const finish = () => {
    audio.removeEventListener('durationchange', learnt);
    underRepair.delete(audio);
  };
  audio.addEventListener('durationchange', learnt);
  try {
    audio.currentTime = FAR_AWAY_SEC;
  } catch {
    finish();
  }
}

/** Repairs every player of the page. Media events don't bubble, but they can be caught on the way down. */
export function installDurationRepair(): void {
  document.addEventListener('loadedmetadata', ({ target }) => target instanceof HTMLAudioElement && repairDuration(target), true);
}
