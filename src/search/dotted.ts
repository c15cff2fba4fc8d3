/** What there is to say, with dots between. */
export const dotted = (...facts: unknown[]) => facts.filter(Boolean).flatMap((fact, index) => (index > 0 ? [' · ', fact] : [fact]));
