import { announce } from '../ui/announce';

/** Tells a whole answer to whoever listens to the page, without the marks of its markup. */
export const tellAnswer = (text: string) => text && announce(`回答：${text.replace(/\]\([^)]*\)|[[*#`|~]+/g, '')}`);
