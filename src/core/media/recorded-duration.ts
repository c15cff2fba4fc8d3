// A recording made in a page is written as a stream, and has no duration in its header: the progress bar of a player doesn't
// work. Seeking far beyond the end makes the browser read the whole file and find the duration.

const FAR_AWAY_SEC = 10_000_000;
/** A shorter duration counts as unknown. */
const MIN_SEC = 0.3;

const underRepair = new WeakSet<HTMLMediaElement>();

/** Makes a player find its duration, if unknown. Has to be called after `loadedmetadata`. */
export function repairDuration(audio: HTMLMediaElement): void {
  const known = Number.isFinite(audio.duration) && audio.duration > MIN_SEC;
  if (known || underRepair.has(audio)) return;
  underRepair.add(audio);
  const position = audio.currentTime;
  const restorePosition = () => {
    if (!Number.isFinite(audio.duration) || audio.duration <= 0) return;
    finish();
    // Unless the user has moved the position during the search.
    if (audio.currentTime > audio.duration - MIN_SEC) audio.currentTime = position;
  };
  const finish = () => {
    audio.removeEventListener('durationchange', restorePosition);
    underRepair.delete(audio);
  };
  audio.addEventListener('durationchange', restorePosition);
  try {
    audio.currentTime = FAR_AWAY_SEC;
  } catch {
    finish();
  }
}

/** Repairs every player in the document. Captures the event, for media events don't bubble. */
export function installDurationRepair(): void {
  document.addEventListener('loadedmetadata', ({ target }) => {
    if (target instanceof HTMLAudioElement) repairDuration(target);
  }, true);
}
