/** How much of the user's consent a todo takes: "L0" unless the service says more. */
export const riskOf = (todo: { risk_level?: string } | string): string => (typeof todo === 'string' ? 'L0' : (todo.risk_level?.toUpperCase() ?? 'L0'));
