import type { SearchHit } from "@quillmere/schema/procedures/search.ts";
import { AgentAvatar } from "../marks/agent.tsx";
import { PlaceIcon, type PlaceKind } from "../marks/place-icon.tsx";
import { PrincipalAvatar } from "../marks/principal-avatar.tsx";
import styles from "./palette-list.module.css";
import { subtitleText } from "./search-hits.ts";

const PLACE = {
  issue: "issue",
  session: "session",
  decision: "decisions",
  ticket: "page",
} as const satisfies Partial<Record<SearchHit["type"], PlaceKind>>;

/** What the search found, in one line. */
export function HitRow({ hit }: { hit: SearchHit }) {
  return (
    <>
      <span className={styles.icon}>
        <HitMark hit={hit} />
      </span>
      {hit.ref && <span className={styles.reference}>{hit.ref}</span>}
      <span className={styles.label}>{hit.title}</span>
      <span className={styles.detail}>{subtitleText(hit)}</span>
    </>
  );
}

function HitMark({ hit: { type, title, subtitle } }: { hit: SearchHit }) {
  if (type === "person") return <PrincipalAvatar kind="human" name={title} size="sm" />;
  if (type === "agent") return <AgentAvatar agent={title} />;
  return <PlaceIcon kind={PLACE[type]} agent={type === "session" ? subtitle : undefined} />;
}
