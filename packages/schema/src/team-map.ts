import { z } from "zod";
import { IsoDateTime } from "./events/envelope.ts";
import { count } from "./events/fields.ts";
import { EMAIL } from "./ids.ts";
import { isAbsolutePath } from "./paths.ts";

const MAX_PATH = 300;
const MAX_SEGMENTS = 24;

/** White space, a backslash, a drive or a control character. */
const FOREIGN = /\s|\\|^[A-Za-z]:|(?![\x80-\x9f])\p{Cc}/u;

/** One spelling for each file on every system. An absolute path stays, to be refused. */
export function toTeamMapPath(value: string): string {
  if (isAbsolutePath(value)) return value;
  return value
    .replaceAll("\\", "/")
    .replace(/^(?:\.\/)+/, "")
    .normalize("NFC");
}

export function isTeamMapPath(value: string): boolean {
  if (value.length > MAX_PATH || FOREIGN.test(value)) return false;
  const segments = value.split("/");
  return (
    segments.length <= MAX_SEGMENTS &&
    segments.every((segment) => segment !== "" && segment !== "." && segment !== "..")
  );
}

export const TeamMapPath = z
  .string()
  .overwrite(toTeamMapPath)
  .refine(isTeamMapPath, { error: "not a repo-relative path" });
export type TeamMapPath = z.infer<typeof TeamMapPath>;

export const TopicLabel = z
  .string()
  .regex(/^[a-z0-9]{2,20}(?:-[a-z0-9]{2,20}){0,2}$/, "not a topic label");
export type TopicLabel = z.infer<typeof TopicLabel>;

/** A login, or "organisation/team"; without "@". */
export const GitHubHandle = z
  .string()
  .regex(/^[A-Za-z0-9][A-Za-z0-9-]{0,38}(?:\/[A-Za-z0-9._-]{1,100})?$/, "not a GitHub handle");
export type GitHubHandle = z.infer<typeof GitHubHandle>;

export const OpaqueId = z.string().regex(/^[A-Za-z0-9][A-Za-z0-9_.:/@+-]{0,199}$/, "not an id");
export type OpaqueId = z.infer<typeof OpaqueId>;

export const Weight = z.number().min(0).max(1);
export type Weight = z.infer<typeof Weight>;

/** A teammate. The name is for display only. */
export const TeamPersonRef = z.strictObject({
  id: OpaqueId,
  name: z
    .string()
    .min(1)
    .max(80)
    .regex(/^[^\r\n\t]*$/)
    .optional(),
  emails: z.array(z.string().regex(EMAIL).max(254).toLowerCase()).max(8).default([]),
  handles: z.array(GitHubHandle).max(4).default([]),
});
export type TeamPersonRef = z.infer<typeof TeamPersonRef>;

const strength = { weight: Weight, lastAt: IsoDateTime };

export const ExpertiseArea = z.strictObject({ area: TeamMapPath, ...strength });
export type ExpertiseArea = z.infer<typeof ExpertiseArea>;

export const ExpertiseFile = z.strictObject({ path: TeamMapPath, ...strength });
export type ExpertiseFile = z.infer<typeof ExpertiseFile>;

export const ExpertiseTopic = z.strictObject({ topic: TopicLabel, ...strength });
export type ExpertiseTopic = z.infer<typeof ExpertiseTopic>;

/** A reader on another team never sees the record. `repo` is "host/owner/name". */
const inRepository = { v: z.literal(1), team: OpaqueId, repo: OpaqueId, person: TeamPersonRef };

/** Where a person works in a repository, strongest first. */
export const ExpertiseProfile = z.strictObject({
  ...inRepository,
  generatedAt: IsoDateTime,
  areas: z.array(ExpertiseArea).max(40),
  files: z.array(ExpertiseFile).max(200),
  topics: z.array(ExpertiseTopic).max(40),
});
export type ExpertiseProfile = z.infer<typeof ExpertiseProfile>;

export const LiveSessionRef = z.strictObject({
  id: OpaqueId,
  harness: z.string().regex(/^[a-z][a-z0-9-]{0,31}$/, "not a harness label"),
});
export type LiveSessionRef = z.infer<typeof LiveSessionRef>;

/** The files that a teammate's agent is in. Held in memory until it expires, never stored. */
export const LiveActivity = z.strictObject({
  ...inRepository,
  files: z.array(TeamMapPath).max(100),
  session: LiveSessionRef.optional(),
  at: IsoDateTime,
  expiresAt: IsoDateTime,
});
export type LiveActivity = z.infer<typeof LiveActivity>;

export const CollisionWarnings = z.strictObject({
  v: z.literal(1),
  warned: count,
  since: IsoDateTime,
  lastAt: IsoDateTime.nullable(),
});
export type CollisionWarnings = z.infer<typeof CollisionWarnings>;
