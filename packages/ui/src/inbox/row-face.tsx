import type { InboxRow } from "@quillmere/schema/inbox.ts";
import { AgentAvatar } from "../marks/agent.tsx";
import { PrincipalAvatar } from "../marks/principal-avatar.tsx";
import { nameIn, type Roster } from "./inbox-model.ts";

export interface RowFaceProps {
  row: InboxRow;
  roster: Roster;
  /** The harness's mark in the faint ink. */
  muted?: boolean;
  /** A person's card opens on hover. */
  hasCard?: boolean;
}

/** Whoever did it: a person, or the agent of the session. */
export function RowFace({ row, roster, muted, hasCard }: RowFaceProps) {
  const id = row.actorPrincipalId;
  if (!id) return <AgentAvatar agent={row.session?.agent} size="default" muted={muted} />;
  const kind = roster.get(id)?.kind ?? "agent";
  return (
    <PrincipalAvatar
      kind={kind}
      name={nameIn(roster, id)}
      principalId={hasCard ? id : undefined}
      size="default"
    />
  );
}
