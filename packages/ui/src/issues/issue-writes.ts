import type { IssuePriority, ItemStatus } from "@quillmere/schema/issues.ts";

/** Every change to an issue. A refused one rejects with the sentence that the person reads. */
export interface IssueWrites {
  create: (issue: NewIssue) => Promise<{ entityId: string; ref: string }>;
  setStatus: (entityId: string, status: ItemStatus) => Promise<void>;
  rename: (entityId: string, title: string) => Promise<void>;
  /** `seen` is what the person read before: a text that came meanwhile is not written over. */
  describe: (entityId: string, description: string, seen: string) => Promise<void>;
  comment: (entityId: string, text: string) => Promise<void>;
  setPriority: (entityId: string, priority: IssuePriority) => Promise<void>;
  setProject: (entityId: string, projectEntityId: string | null) => Promise<void>;
  setTeam: (entityId: string, teamEntityId: string | null) => Promise<void>;
  assign: (entityId: string, principalId: string | null) => Promise<void>;
  /** An issue that is gone already counts as removed. */
  remove: (entityId: string) => Promise<void>;
}

export interface NewIssue {
  title: string;
  projectEntityId?: string;
  teamEntityId?: string;
}
