const SHA = /^[0-9a-f]{7,64}$/i;
const HOST = "github.com";

/** A remote of the public service: over https, over ssh, or "git@host:owner/name.git". */
const GITHUB =
  /^(?:https?:\/\/(?:[^@/]+@)?|ssh:\/\/(?:[^@/]+@)?|(?:[^@/\s]+@)?)github\.com[:/]([\w.-]+)\/([\w.-]+?)(?:\.git)?\/?$/i;

/** A commit's page, at the first of the remotes that has one. An unknown remote is never guessed. */
export function githubCommitUrl(
  sha: string | undefined,
  ...remotes: (string | null | undefined)[]
): string | undefined {
  if (!sha || !SHA.test(sha)) return undefined;
  for (const remote of remotes) {
    const [, owner = "", name = ""] = GITHUB.exec(remote?.trim() ?? "") ?? [];
    if (isName(owner) && isName(name)) {
      return `https://${HOST}/${owner}/${name}/commit/${sha.toLowerCase()}`;
    }
  }
  return undefined;
}

const isName = (part: string) => !["", ".", ".."].includes(part);
