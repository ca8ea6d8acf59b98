import { type NodeViewProps, NodeViewWrapper, ReactNodeViewRenderer } from "@tiptap/react";
import { useNow } from "../../../format/time.tsx";
import { sessionHref } from "../../../links/hrefs.ts";
import { MissingChip, SessionChip } from "../../../marks/object-chips.tsx";
import { DocSessionRef } from "../markdown/doc-schema.ts";
import { useDocRefsState } from "./lookups.ts";
import styles from "./session-node.module.css";
import { isSessionLive, NOT_SHARED, unknownSession } from "./session-words.ts";

/** A session named in the rich text, with its title as it is now. */
function SessionNode({ node, selected }: NodeViewProps) {
  const { sessions, looked } = useDocRefsState();
  const now = useNow();
  const id = String(node.attrs.sessionId ?? "");
  const session = sessions.get(id);
  return (
    <NodeViewWrapper as="span" className={styles.node} data-selected={selected || undefined}>
      {session ? (
        <SessionChip
          title={session.title}
          agent={session.agent}
          href={sessionHref(session)}
          live={isSessionLive(session, now)}
          hint="Click to open."
        />
      ) : (
        <MissingChip title={NOT_SHARED}>{unknownSession(id, looked)}</MissingChip>
      )}
    </NodeViewWrapper>
  );
}

export const DrawnSessionRef = DocSessionRef.extend({
  addNodeView: () => ReactNodeViewRenderer(SessionNode, { as: "span" }),
});
