import { ArrowUpRight } from "lucide-react";
import type { ReactNode } from "react";
import { SecondaryLink } from "../controls/button-link.tsx";
import { profileHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import { HoverCard } from "../menus/hover-card.tsx";
import styles from "./person.module.css";

/** Skimming a list with the pointer never opens a card. */
const PERSON_CARD_DELAY_MS = 1_000;

export interface PersonCardProps {
  principalId: string;
  name: string | null | undefined;
  /** Drawn in the card. */
  avatar: ReactNode;
  /** The trigger is itself the link; else a click on it belongs to the row or control around it. */
  standalone?: boolean;
  children: ReactNode;
}

/** Names the person under the pointer and leads to their page. */
export function PersonCard({ principalId, name, avatar, standalone, children }: PersonCardProps) {
  const href = profileHref(principalId);
  const trigger = standalone ? (
    <UiLink
      href={href}
      className={styles.trigger}
      aria-label={`${name || "Someone"}'s profile`}
      onClick={(event) => event.stopPropagation()}
    >
      {children}
    </UiLink>
  ) : (
    <span className={styles.trigger}>{children}</span>
  );
  return (
    <HoverCard trigger={trigger} openDelay={PERSON_CARD_DELAY_MS}>
      <div className={styles.card}>
        <div className={styles.who}>
          {avatar}
          <div>
            <p className={styles.name}>{name || "Unnamed member"}</p>
            <p className={styles.kind}>Member</p>
          </div>
        </div>
        <SecondaryLink href={href}>
          View profile
          <ArrowUpRight size={14} />
        </SecondaryLink>
      </div>
    </HoverCard>
  );
}
