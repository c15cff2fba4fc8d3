/** Removes the country code. */
export const phoneNumber = (phone: string | undefined): string => String(phone ?? '').replace(/^\+?86/, '');

/** 138****5678 */
export function kxMaskPhone(phone: string | undefined): string {
  const digits = phoneNumber(phone);
  // With fewer than seven characters, the first three and last four would overlap, so these stay
  // whole.
  return digits.length >= 7 ? `${digits.slice(0, 3)}****${digits.slice(-4)}` : digits;
}
