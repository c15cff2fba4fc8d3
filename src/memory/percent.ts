/** A rate as a whole percentage. The service sends 0 to 100. */
export const percentOf = (rate = 0): number => Math.min(100, Math.max(0, Math.round(rate)));
