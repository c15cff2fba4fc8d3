/*
 * Turns a name from a fixed table into an inline SVG, as a lit template that callers place in
 * their own. The table's keys become the type of the permitted names, so that a misspelt name
 * doesn't compile. Each entry is the `d` of a single path, in which every further `M` lifts the
 * pen for a new stroke: `plus`, 'M12 5v14M5 12h14', goes from (12, 5) down to (12, 19), then from
 * (5, 12) across to (19, 12).
 */
import { html, type TemplateResult } from 'lit-html';

// Line icons on a 24-pixel grid, in the colour of the text.
const PATHS = {
  microphone: 'M12 3a3 3 0 0 1 3 3v5a3 3 0 0 1-6 0V6a3 3 0 0 1 3-3ZM5.5 11.5a6.5 6.5 0 0 0 13 0M12 18v3',
  search: 'M11 4a7 7 0 1 1 0 14 7 7 0 0 1 0-14ZM16 16l4.5 4.5',
  bell: 'M6 10a6 6 0 0 1 12 0c0 5 2 6 2 7H4c0-1 2-2 2-7ZM10 20.5h4',
  back: 'M15 5l-7 7 7 7',
  forward: 'M9 5l7 7-7 7',
  expand: 'M5 9l7 7 7-7',
  skipBack: 'M11 7l-5 5 5 5M18 7l-5 5 5 5',
  skipAhead: 'M6 7l5 5-5 5M13 7l5 5-5 5',
  close: 'M6 6l12 12M18 6L6 18',
  more: 'M5 11.2a.8.8 0 1 1 0 1.6.8.8 0 0 1 0-1.6ZM12 11.2a.8.8 0 1 1 0 1.6.8.8 0 0 1 0-1.6ZM19 11.2a.8.8 0 1 1 0 1.6.8.8 0 0 1 0-1.6Z',
  play: 'M8 5.5v13l10.5-6.5Z',
  pause: 'M8.5 5.5v13M15.5 5.5v13',
  flag: 'M6 21V4h11l-2.5 4L17 12H6',
  check: 'M5 12.5l4.5 4.5L19 7.5',
  checks: 'M2.5 13l4 4L15 7.5M11.5 16l1 1L21.5 7.5',
  chart: 'M4 20h16M7 16v-5M12 16V5M17 16V9',
  interpret: 'M4 8h13M13 4l4 4-4 4M20 16H7M11 12l-4 4 4 4',
  unlinked: 'M10 6.5l1.5-1.5a5 5 0 0 1 7 7L17 13.5M14 17.5L12.5 19a5 5 0 0 1-7-7L7 10.5M4 4l16 16',
  upload: 'M12 16V4M7 9l5-5 5 5M4 16v4h16v-4',
  trash: 'M4 7h16M9 7V4h6v3M6.5 7l1 13h9l1-13',
  edit: 'M4 20l1-4L16 5l3 3L8 19Z',
  share: 'M12 15V4M8 8l4-4 4 4M6 12v8h12v-8',
  pin: 'M9 4h6l-1 6 3 3H7l3-3ZM12 13v7',
  retry: 'M4.5 12a7.5 7.5 0 1 0 2.5-5.6M7 3v4h4',
  warning: 'M12 4l9 16H3ZM12 10v4M12 17h.01',
  document: 'M6 3h8l4 4v14H6ZM13 3v5h5M9 13h6M9 17h6',
  clock: 'M12 4a8 8 0 1 1 0 16 8 8 0 0 1 0-16ZM12 8v4.5l3 2',
  person: 'M12 4a4 4 0 1 1 0 8 4 4 0 0 1 0-8ZM4.5 20.5c.5-4 3.5-6 7.5-6s7 2 7.5 6',
  down: 'M12 5v14M6 13l6 6 6-6',
  up: 'M12 19V5M6 11l6-6 6 6',
  topic: 'M9.5 4L7.5 20M16.5 4l-2 16M4.5 9h15M4 15h15',
  mail: 'M3.5 6h17v12h-17ZM4 7l8 6 8-6',
  spark: 'M12 4c.7 4.5 2.8 6.6 7.3 7.3-4.5.7-6.6 2.8-7.3 7.3-.7-4.5-2.8-6.6-7.3-7.3C9.2 10.6 11.3 8.5 12 4Z',
  source: 'M9 14.5l-5-5 5-5M4.5 9.5h10a5 5 0 0 1 0 10H11',
  map: 'M5 12h5M10 12c4 0 2-6 6-6h3M10 12c4 0 2 6 6 6h3M10 12h9',
  chat: 'M4 5h16v11H10l-4 4v-4H4Z',
  copy: 'M9 9h11v11H9ZM5 15H4V4h11v1',
  globe: 'M12 4a8 8 0 1 1 0 16 8 8 0 0 1 0-16ZM4 12h16M12 4c3 3 3 13 0 16M12 4c-3 3-3 13 0 16',
  send: 'M20 4L4 11l6.5 2.5L13 20ZM10.5 13.5L20 4',
  list: 'M9 6h11M9 12h11M9 18h11M4.5 6h.01M4.5 12h.01M4.5 18h.01',
  card: 'M3.5 6.5h17v11h-17ZM7 11.5h.01M10.5 10v3M13.5 9v5M16.5 10.5v2',
  plus: 'M12 5v14M5 12h14',
  dot: 'M12 10a2 2 0 1 1 0 4 2 2 0 0 1 0-4Z',
  ring: 'M12 7a5 5 0 1 1 0 10 5 5 0 0 1 0-10Z',
  blocked: 'M12 4a8 8 0 1 1 0 16 8 8 0 0 1 0-16ZM6.5 6.5l11 11',
  alert: 'M12 4a8 8 0 1 1 0 16 8 8 0 0 1 0-16ZM12 8v4.5M12 16h.01',
  info: 'M12 4a8 8 0 1 1 0 16 8 8 0 0 1 0-16ZM12 11.5v4.5M12 8h.01',
  recorder:
    'M8.5 3h7A2.5 2.5 0 0 1 18 5.5v13a2.5 2.5 0 0 1-2.5 2.5h-7A2.5 2.5 0 0 1 6 18.5v-13A2.5 2.5 0 0 1 8.5 3ZM12 6.5a1 1 0 1 1 0 2 1 1 0 0 1 0-2ZM10 17.5h4',
  bluetooth: 'M7 8l10 8-5 4V4l5 4L7 16',
  signal: 'M4.5 10.5a10.5 10.5 0 0 1 15 0M8 14a5.7 5.7 0 0 1 8 0M12 17.5h.01',
  download: 'M12 4v12M7 11l5 5 5-5M4 16v4h16v-4',
  eye: 'M2.5 12c2.3-4 5.6-6 9.5-6s7.2 2 9.5 6c-2.3 4-5.6 6-9.5 6s-7.2-2-9.5-6ZM12 9a3 3 0 1 1 0 6 3 3 0 0 1 0-6Z',
  hidden: 'M2.5 12c2.3-4 5.6-6 9.5-6s7.2 2 9.5 6c-2.3 4-5.6 6-9.5 6s-7.2-2-9.5-6ZM12 9a3 3 0 1 1 0 6 3 3 0 0 1 0-6ZM4 20L20 4',
  shield: 'M12 3l7.5 3v5.5c0 4.5-3 7.8-7.5 9.5-4.5-1.7-7.5-5-7.5-9.5V6ZM8.5 12l2.5 2.5 4.5-5',
  lock: 'M6 11h12v9H6ZM8.5 11V8a3.5 3.5 0 0 1 7 0v3M12 14.5v2',
  phone: 'M7.5 3h9v18h-9ZM11 18h2',
  headset: 'M4 14v-2a8 8 0 0 1 16 0v2M4 14h3.5v6H6a2 2 0 0 1-2-2ZM20 14h-3.5v6H18a2 2 0 0 0 2-2Z',
  camera: 'M4 7.5h3.5L9 5h6l1.5 2.5H20v11.5H4ZM12 9.5a3.5 3.5 0 1 1 0 7 3.5 3.5 0 0 1 0-7Z',
  translate: 'M3 5.5h9M7.5 3.5v2M4.5 12.5c3-1.2 5.4-3.7 6-7M5 8.5c1 2 3 3.5 5.5 4M12 20.5l4.2-10 4.3 10M13.5 17.5h5.5',
  swap: 'M4 8.5h15M15.5 5L19 8.5 15.5 12M20 15.5H5M8.5 12L5 15.5 8.5 19',
  speaker: 'M4 9.5v5h3.5L12 18.5v-13L7.5 9.5ZM15.5 9a4.5 4.5 0 0 1 0 6M18 6.5a8 8 0 0 1 0 11',
  image: 'M4 5h16v14H4ZM4 15.5l4.5-4 4 3.5 3-2.5 4.5 3.5M15.5 9h.01',
} as const;

/**
 * Derived from the table's keys: an added path is at once a permitted name, and after one is
 * removed or renamed, the places that still use the old name fail to compile.
 */
export type IconName = keyof typeof PATHS;

/**
 * `kind` is put after `icon` in the class attribute and is empty by default; `iconInText` passes
 * 'in-text' this way. No size is set on the element, so that is left to the styles.
 */
export function icon(name: IconName, kind = ''): TemplateResult {
  // Hidden from screen readers, so a button with nothing but an icon needs its own `aria-label`,
  // as those in the top bar have. The path is scaled from the 24-unit `viewBox` to whatever size
  // the element has. When the same place is drawn again with another name, lit keeps the elements
  // and only updates the attributes.
  return html`<svg class="icon ${kind}" viewBox="0 0 24 24" aria-hidden="true"><path d=${PATHS[name]} /></svg>`;
}

/** An icon as large as the surrounding text. */
export const iconInText = (name: IconName): TemplateResult => icon(name, 'in-text');
