import { beginningOf } from '../../core';

const MAX_LETTERS = 5000;
const CONTROL = /[\u0000-\u0008\u000B\u000C\u000E-\u001F\u007F]/g;

/** The text of a field as it is sent. */
export function cleanTextInput(value: string): string {
  return beginningOf(value.replace(CONTROL, ''), MAX_LETTERS).trim();
}

/** A word or a short phrase: the dictionary explains it. */
export function isPhrase(text: string): boolean {
  return text.length <= 30 && !/[。．.!?！？;；:，,、\n]/.test(text) && text.split(/\s+/).length <= 3;
}
