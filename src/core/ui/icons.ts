import { html, type TemplateResult } from 'lit-html';

// Line icons on a 24-pixel grid, drawn with the text's own colour.
const PATHS = {
  microphone: 'M12 3a3 3 0 0 1 3 3v5a3 3 0 0 1-6 0V6a3 3 0 0 1 3-3ZM5.5 11.5a6.5 6.500 0 0 0 13 0M12 18v3',
  search: 'M11 4a7 7 0 1 1 0 14 7 7 0 0 1 0-14ZM16 16l4.500 4.500',
  bell: 'M6 10a6 6 0 0 1 12 0c0 5 2 6 2 7H4c0-1 2-2 2-7ZM10 20.500h4',
  back: 'M15 5l-7 7 7 7',
  forward: 'M9 5l7 7-7 7',
  close: 'M6 6l12 12M18 6L6 18',
  more: 'M5 12h.01M12 12h.01M19 12h.01',
  play: 'M8 5.500v13l10.500-6.500Z',
  pause: 'M8.500 5.500v13M15.500 5.500v13',
  flag: 'M6 21V4h11l-2.500 4L17 12H6',
  check: 'M5 12.500l4.500 4.500L19 7.500',
  checks: 'M2.500 13l4 4L15 7.500M11.500 16l1 1L21.500 7.500',
  chart: 'M4 20h16M7 16v-5M12 16V5M17 16V9',
  interpret: 'M4 8h13M13 4l4 4-4 4M20 16H7M11 12l-4 4 4 4',
  unlinked: 'M10 6.500l1.500-1.500a5 5 0 0 1 7 7L17 13.500M14 17.500L12.500 19a5 5 0 0 1-7-7L7 10.500M4 4l16 16',
  upload: 'M12 16V4M7 9l5-5 5 5M4 16v4h16v-4',
  trash: 'M4 7h16M9 7V4h6v3M6.500 7l1 13h9l1-13',
  edit: 'M4 20l1-4L16 5l3 3L8 19Z',
  share: 'M12 15V4M8 8l4-4 4 4M6 12v8h12v-8',
  pin: 'M9 4h6l-1 6 3 3H7l3-3ZM12 13v7',
  retry: 'M4.500 12a7.500 7.500 0 1 0 2.500-5.600M7 3v4h4',
  warning: 'M12 4l9 16H3ZM12 10v4M12 17h.01',
  document: 'M6 3h8l4 4v14H6ZM13 3v5h5M9 13h6M9 17h6',
  clock: 'M12 4a8 8 0 1 1 0 16 8 8 0 0 1 0-16ZM12 8v4.500l3 2',
  person: 'M12 4a4 4 0 1 1 0 8 4 4 0 0 1 0-8ZM4.500 20.500c.5-4 3.500-6 7.500-6s7 2 7.500 6',
  up: 'M12 19V5M6 11l6-6 6 6',
  topic: 'M9.500 4L7.500 20M16.500 4l-2 16M4.500 9h15M4 15h15',
  spark: 'M12 4c.7 4.500 2.800 6.600 7.300 7.300-4.500.7-6.600 2.800-7.300 7.300-.7-4.500-2.800-6.600-7.300-7.300C9.200 10.600 11.300 8.500 12 4Z',
  map: 'M5 12h5M10 12c4 0 2-6 6-6h3M10 12c4 0 2 6 6 6h3M10 12h9',
  chat: 'M4 5h16v11H10l-4 4v-4H4Z',
  copy: 'M9 9h11v11H9ZM5 15H4V4h11v1',
  globe: 'M12 4a8 8 0 1 1 0 16 8 8 0 0 1 0-16ZM4 12h16M12 4c3 3 3 13 0 16M12 4c-3 3-3 13 0 16',
  send: 'M20 4L4 11l6.500 2.500L13 20ZM10.500 13.500L20 4',
  list: 'M9 6h11M9 12h11M9 18h11M4.500 6h.01M4.500 12h.01M4.500 18h.01',
  card: 'M3.500 6.500h17v11h-17ZM7 11.500h.01M10.500 10v3M13.500 9v5M16.500 10.500v2',
  plus: 'M12 5v14M5 12h14',
  blocked: 'M12 4a8 8 0 1 1 0 16 8 8 0 0 1 0-16ZM6.500 6.500l11 11',
  alert: 'M12 4a8 8 0 1 1 0 16 8 8 0 0 1 0-16ZM12 8v4.500M12 16h.01',
  signal: 'M4.500 10.500a10.500 10.500 0 0 1 15 0M8 14a5.700 5.700 0 0 1 8 0M12 17.500h.01',
  download: 'M12 4v12M7 11l5 5 5-5M4 16v4h16v-4',
  eye: 'M2.500 12c2.300-4 5.600-6 9.500-6s7.200 2 9.500 6c-2.300 4-5.600 6-9.500 6s-7.200-2-9.500-6ZM12 9a3 3 0 1 1 0 6 3 3 0 0 1 0-6Z',
  hidden: 'M2.500 12c2.300-4 5.600-6 9.500-6s7.200 2 9.500 6c-2.300 4-5.600 6-9.500 6s-7.200-2-9.500-6ZM12 9a3 3 0 1 1 0 6 3 3 0 0 1 0-6ZM4 20L20 4',
  shield: 'M12 3l7.500 3v5.500c0 4.500-3 7.800-7.500 9.500-4.500-1.700-7.500-5-7.500-9.500V6ZM8.500 12l2.500 2.500 4.500-5',
  lock: 'M6 11h12v9H6ZM8.500 11V8a3.500 3.500 0 0 1 7 0v3M12 14.500v2',
  phone: 'M7.500 3h9v18h-9ZM11 18h2',
} as const;

export type IconName = keyof typeof PATHS;

export function icon(name: IconName): TemplateResult {
  return html`<svg class="icon" viewBox="0 0 24 24" aria-hidden="true"><path d=${PATHS[name]} /></svg>`;
}
