import { z } from "zod";
import { IsoDateTime } from "./envelope.ts";
import { filled } from "./fields.ts";

const sha = z.string().min(7);
const remoteUrl = z.url().max(1000);

export const GitCommitObserved = z.object({
  sha,
  repo: filled,
  remoteUrl: remoteUrl.optional(),
  message: z.string(),
  branch: z.string().optional(),
  authorEmail: z.string().optional(),
  committedAt: IsoDateTime,
  sessionId: z.guid().optional(),
  agent: z.string().optional(),
});
export type GitCommitObserved = z.infer<typeof GitCommitObserved>;

/** The commit came out of the session. */
export const GitCommitSessionLinked = z.object({
  sha,
  repo: filled,
  remoteUrl: remoteUrl.optional(),
  sessionId: z.guid(),
  agent: z.string().optional(),
});
export type GitCommitSessionLinked = z.infer<typeof GitCommitSessionLinked>;

export const GitRepositoryRemote = z.object({
  repo: z.string().min(1).max(1000),
  remoteUrl,
});
export type GitRepositoryRemote = z.infer<typeof GitRepositoryRemote>;
