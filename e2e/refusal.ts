/** A fault with which the service refuses a call. */
export const refusal = (status: number, code: string, message: string) => ({
  status,
  body: JSON.stringify({ ok: false, error: { code, message } }),
});
