/** What the service answers when it refuses a call, as a fault for it. */
export const refusal = (status: number, code: string, message: string) => ({
  status,
  body: JSON.stringify({ ok: false, error: { code, message } }),
});
