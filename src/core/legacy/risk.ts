/** Risk level of a todo, which decides on the approval that it needs; "L0" by default. */
export const riskOf = (todo: { risk_level?: string } | string): string =>
  typeof todo === 'string' ? 'L0' : (todo.risk_level?.toUpperCase() ?? 'L0');
