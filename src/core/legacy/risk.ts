/** Risk level of a todo, which decides on the approval that it needs; "L0" by default. */
export const riskOf = ({ risk_level }: { risk_level?: string }): string => risk_level?.toUpperCase() ?? 'L0';
