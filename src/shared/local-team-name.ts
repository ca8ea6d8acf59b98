/** A name like a hosted workspace's is allowed, but the person should know. */
export function localTeamNameWarning(name: string, hostedNames: readonly string[]): string | null {
  const wanted = comparable(name);
  const same = wanted && hostedNames.find((hosted) => comparable(hosted) === wanted);
  return same
    ? `You also belong to a hosted workspace called "${same}", so the two will be hard to tell apart in the workspace menu.`
    : null;
}

function comparable(name: string): string {
  return name.replace(/\s+/g, " ").trim().toLowerCase();
}
