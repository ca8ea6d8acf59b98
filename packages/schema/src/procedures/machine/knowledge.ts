import { z } from "zod";
import {
  KnowledgeDocWritten,
  KnowledgeFailed,
  KnowledgeRan,
  type KnowledgeRunTrigger,
  KnowledgeStarted,
} from "../../events/knowledge.ts";
import type { KnowledgeStatusView } from "../../knowledge-status.ts";
import { harmlessTwice, mutation, NoInput, query } from "../procedure.ts";

/** One thing that a summary or a person states. Everybody in the workspace may read it. */
export interface KnowledgeSource {
  /** Stays while what it says stays. */
  id: string;
  type: string;
  text: string;
  /** Event ids. */
  citations: string[];
  session: string | null;
  repository: string | null;
}

/** A doc as the last pass left it. */
export interface WrittenDoc {
  subject: KnowledgeDocWritten["subject"];
  inputs: string;
  /** Ids of the sources that it was written from. */
  items: string[];
  /** People took it away, or put it aside: it is not written again. */
  isGone: boolean;
}

/** All that a pass starts from. */
export interface KnowledgePass {
  trigger: KnowledgeRunTrigger;
  /** The newest source in it. */
  sourcesAt: string | null;
  /** The newest first. */
  sources: KnowledgeSource[];
  docs: WrittenDoc[];
  /** What it may still cost today, in US dollars. */
  leftUsd: number;
}

/** A doc's text from a model. Who corrected a line is known to the store. */
const DocText = KnowledgeDocWritten.omit({ docId: true, workspaceId: true, version: true });
export type DocText = z.infer<typeof DocText>;

const inPass = { workspaceId: true } as const;

/** What a computer's model writes about the workspace, out of its summaries. */
export const knowledgeProcedures = {
  /** "docs.knowledgeStatus" where something may write: it counts through every session. */
  "knowledge.status": query(
    z.object({ hasWriter: z.boolean() }),
  ).answers<KnowledgeStatusView | null>(),
  /** Null while no pass is due. */
  "knowledge.due": query(NoInput).answers<KnowledgePass | null>(),
  "knowledge.begin": mutation(KnowledgeStarted.omit(inPass)).answers<{ pruned: number }>(),
  "knowledge.write": mutation(DocText).answers<"created" | "updated" | "unchanged" | "refused">(),
  "knowledge.end": mutation(KnowledgeRan.omit(inPass)).answers<null>(),
  "knowledge.fail": harmlessTwice(mutation(KnowledgeFailed.omit(inPass)).answers<null>()),
};
