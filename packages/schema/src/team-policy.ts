import { z } from "zod";
import { CaptureHarness } from "./agent-launch.ts";
import { isRemote, sanitizeRemoteUrl } from "./repository.ts";

/** The harnesses that a policy can name: all that we capture. */
export const PolicyHarness = CaptureHarness;
export type PolicyHarness = z.infer<typeof PolicyHarness>;
export const POLICY_HARNESSES = PolicyHarness.options;

const PROMOTED_LEVEL =
  "Storage levels 3 and 4 (hosted memory and hosted) are not set in the policy: a team admin moves a repo there with `quillmere promote`, which shows what would be sent and asks for consent. Choose level 0, 1 or 2 here.";

/** At level 0 no server stands between a computer and its git host. */
export const PolicyStorageLevel = z
  .int()
  .min(0)
  .max(4)
  .refine((level) => level !== 3 && level !== 4, { error: PROMOTED_LEVEL });
export type PolicyStorageLevel = z.infer<typeof PolicyStorageLevel>;

/** "github.com/acme/api". A repository without a remote has no key, and so the defaults. */
export const PolicyRepoKey = z
  .string()
  .refine((key) => key.length <= 300 && policyRepoKey(key) === key, {
    error: "not a canonical repo name (host/owner/repo, lowercase)",
  });
export type PolicyRepoKey = z.infer<typeof PolicyRepoKey>;

/** The key of a remote in any spelling; null when the text names no hosted remote. */
export function policyRepoKey(raw: string): string | null {
  const text = raw.trim();
  if (text === "") return null;
  const remote = sanitizeRemoteUrl(isRemote(text) ? text : `https://${text}`);
  return remote?.slice("https://".length).toLowerCase() ?? null;
}

export const RepoPolicy = z.strictObject({
  storageLevel: PolicyStorageLevel,
  /** Whether teammates may receive its sessions and memories through git. */
  shareable: z.boolean(),
});
export type RepoPolicy = z.infer<typeof RepoPolicy>;

/** What a repository has that the policy does not name. */
export const REPO_POLICY_DEFAULTS: Readonly<RepoPolicy> = Object.freeze({
  storageLevel: 0,
  shareable: true,
});

/** What every repository has on a computer that holds no current policy. */
export const NO_POLICY_REPO_DEFAULTS: Readonly<RepoPolicy> = Object.freeze({
  storageLevel: 0,
  shareable: false,
});

export const TEAM_POLICY_MAX_REPOS = 1000;

const hasFewRepos = (repos: object) => Object.keys(repos).length <= TEAM_POLICY_MAX_REPOS;
const tooManyRepos = `at most ${TEAM_POLICY_MAX_REPOS} repos`;

/** What the admins decided for every computer of the team. */
export const TeamPolicy = z.strictObject({
  repos: z.record(PolicyRepoKey, RepoPolicy).refine(hasFewRepos, { error: tooManyRepos }),
  /** Whether the team's agents may exchange messages with another team's. */
  crossTeamMessaging: z.boolean(),
  /** Null: every harness. An empty list: none. */
  allowedHarnesses: z.array(PolicyHarness).nullable(),
});
export type TeamPolicy = z.infer<typeof TeamPolicy>;

/** What is in force where no admin decided anything. */
export const OPEN_TEAM_POLICY: Readonly<TeamPolicy> = Object.freeze({
  repos: {},
  crossTeamMessaging: false,
  allowedHarnesses: null,
});

/** The changes that an admin asks for; repositories in any spelling. */
export const TeamPolicyUpdate = z.strictObject({
  repos: z
    .record(z.string().min(1).max(500), RepoPolicy.partial().nullable())
    .refine(hasFewRepos, { error: tooManyRepos })
    .optional(),
  crossTeamMessaging: z.boolean().optional(),
  allowedHarnesses: z
    .array(PolicyHarness)
    .max(2 * POLICY_HARNESSES.length)
    .nullable()
    .optional(),
});
export type TeamPolicyUpdate = z.infer<typeof TeamPolicyUpdate>;
