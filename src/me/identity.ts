import { kxMaskPhone, phoneNumber } from '../core';
import type { UserProfile } from '../net';

/** The user's name and number, as shown on the Me page. */
export function identity({ display_name, phone }: UserProfile): { name: string; line: string } {
  const number = phoneNumber(phone);
  const masked = number.length === 11 ? kxMaskPhone(number) : number;
  return {
    name: display_name?.trim() || (number && `${number.slice(0, 3)}****${number.slice(7)}`) || 'Odalen 账户',
    line: masked ? `+86 ${masked}` : '账号与安全',
  };
}
