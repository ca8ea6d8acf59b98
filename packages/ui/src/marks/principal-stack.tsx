import type { Principal } from "@quillmere/schema/procedures/principals.ts";
import type { AvatarSize } from "./agent.tsx";
import { PrincipalAvatar } from "./principal-avatar.tsx";
import styles from "./principal-stack.module.css";

interface StackedPrincipal extends Pick<Principal, "id" | "kind" | "displayName"> {
  /** What to say of them on hover, in place of the name. */
  title?: string;
}

export interface PrincipalStackProps {
  /** Says what brings them together. */
  label: string;
  principals: readonly StackedPrincipal[];
  size?: AvatarSize;
  /** A person's card opens on hover. */
  cards?: boolean;
}

/** A few people and agents in little room. */
export function PrincipalStack({ label, principals, size, cards }: PrincipalStackProps) {
  const names = principals.map(({ displayName }) => displayName ?? "Someone").join(", ");
  return (
    <ul aria-label={names && `${label}: ${names}`} className={styles.stack}>
      {principals.map(({ id, kind, displayName, title }) => (
        <li key={id} title={title}>
          <PrincipalAvatar
            kind={kind}
            name={displayName}
            size={size}
            principalId={cards ? id : undefined}
          />
        </li>
      ))}
    </ul>
  );
}
