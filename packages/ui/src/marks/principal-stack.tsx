import type { Principal } from "@quillmere/schema/procedures/principals.ts";
import styles from "./avatar-stack.module.css";
import { PrincipalAvatar } from "./principal-avatar.tsx";

export interface PrincipalStackProps {
  /** Says what brings them together. */
  label: string;
  principals: readonly Pick<Principal, "id" | "kind" | "displayName">[];
  /** A person's card opens on hover. */
  cards?: boolean;
}

/** A few people and agents in little room. */
export function PrincipalStack({ label, principals, cards }: PrincipalStackProps) {
  const names = principals.map(({ displayName }) => displayName ?? "Someone").join(", ");
  return (
    <ul aria-label={names && `${label}: ${names}`} className={styles.stack}>
      {principals.map(({ id, kind, displayName }) => (
        <li key={id}>
          <PrincipalAvatar kind={kind} name={displayName} principalId={cards ? id : undefined} />
        </li>
      ))}
    </ul>
  );
}
