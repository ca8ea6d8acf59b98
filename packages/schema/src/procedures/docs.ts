import { z } from "zod";
import { query } from "./procedure.ts";

/** A doc as lists, links and the editor know it. */
export interface DocRecord {
  entityId: string;
  title: string;
  projectEntityId: string | null;
  /** Null: it lies in the workspace's own space. */
  teamEntityId: string | null;
  parentEntityId: string | null;
  archived: boolean;
  /** Set when it was written from sessions. */
  generated: { writtenAt: string } | null;
  createdBy: string | null;
  /** Principal ids, the newest first. */
  lastContributors: string[];
  /** Refs and ids that somebody linked, whether or not the text names them. */
  linkedIssues: string[];
  linkedSessions: string[];
  /** Of the saved text. */
  wordCount: number;
  updatedAt: string;
  /** The first words, without markup. */
  excerpt?: string;
}

export const docProcedures = {
  /** The newest change first; with `query` docs that have it in their title come before the others. */
  "docs.list": query(
    z
      .object({
        query: z.string().max(200).optional(),
        /** An issue's ref: docs that name it or link to it. */
        mentions: z.string().max(40).optional(),
      })
      .default({}),
  ).answers<DocRecord[]>(),
};
