import type { InboxChange } from "@quillmere/schema/inbox.ts";
import type { ItemStatus } from "@quillmere/schema/issues.ts";
import type { ForwardTarget } from "./inbox-model.ts";

/** What can be done from the Inbox. Each fails with a sentence for the person. */
export interface InboxWrites {
  mark: (keys: readonly string[], change: InboxChange) => Promise<void>;
  forward: (target: ForwardTarget, to: readonly string[], note?: string) => Promise<void>;
  comment: (entityId: string, text: string) => Promise<void>;
  /** Reaches the people in the session, never its agent. */
  messageSession: (sessionId: string, text: string) => Promise<void>;
  setIssueStatus: (entityId: string, status: ItemStatus) => Promise<void>;
  grantAccess: (sessionId: string, principalId: string) => Promise<void>;
}

/** What the window does for the Inbox. */
export interface InboxHost {
  open: (href: string) => void;
  openInBackground: (href: string) => void;
  openInNewTab: (href: string) => void;
  linkFor: (href: string) => string | undefined;
  /** Reads the box again. */
  refresh: () => void;
}
