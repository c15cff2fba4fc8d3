import { $$ } from '../dom';

interface Steps {
  [key: string]: number;
}

const ACROSS: Steps = { ArrowLeft: -1, ArrowRight: 1 };
const EITHER_WAY: Steps = { ...ACROSS, ArrowUp: -1, ArrowDown: 1 };

/** Arrow keys focus and click the next control of a group; Home and End the first and the last. */
export function stepWithin(controls: HTMLElement[], event: KeyboardEvent, steps = ACROSS): void {
  const step = steps[event.key];
  const to = step ? controls.indexOf(event.target as HTMLElement) + step : { Home: 0, End: -1 }[event.key];
  if (to === undefined) return;
  event.preventDefault();
  const next = controls.at(to % controls.length);
  next?.focus();
  next?.click();
}

/** Arrow keys for radio groups and tab lists, as in native controls. */
export function installRadioKeys(): void {
  addEventListener('keydown', (event) => {
    const group = (event.target as Element).closest?.('[role="radio"]')?.closest<HTMLElement>('[role="radiogroup"]');
    if (group) stepWithin($$('[role="radio"]:not(:disabled)', group), event, EITHER_WAY);
  });
}
