/** Renders into its own place on the Me page, and keeps that up to date until the signal ends. */
export type MeGroup = (host: HTMLElement, signal: AbortSignal) => void;

const groups: MeGroup[] = [];

/** Lets another feature stand on the Me page, above the settings. */
export function addToMePage(group: MeGroup): void {
  groups.push(group);
}

export const meGroups: readonly MeGroup[] = groups;
