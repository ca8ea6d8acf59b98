const NAMES = new Map([
  ["linear", "Linear"],
  ["github", "GitHub"],
  ["jira", "Jira"],
]);

/** A tracker's id as people write its name. */
export const trackerName = (provider: string): string =>
  NAMES.get(provider.toLowerCase()) ?? provider.charAt(0).toUpperCase() + provider.slice(1);
