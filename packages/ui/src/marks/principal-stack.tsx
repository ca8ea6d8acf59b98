import type { Principal } from "@quillmere/schema/procedures/principals.ts";
import { Spoken } from "../controls/spoken.tsx";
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
  return (
    <ul aria-label={label} className={styles.stack}>
      {principals.map(({ id, kind, displayName }) => (
        <li key={id}>
          <PrincipalAvatar kind={kind} name={displayName} principalId={cards ? id : undefined} />
          <Spoken>{displayName}</Spoken>
        </li>
      ))}
    </ul>
  );
}
