import type { GraphNeighbor } from "@quillmere/schema/procedures/graph.ts";
import { PlainButton } from "../controls/plain-button.tsx";
import { UiLink } from "../links/link.tsx";
import { useWhyOpener } from "../why/why-opener.tsx";
import { toLinks } from "./connected-links.ts";
import { useSessionRoot } from "./context.tsx";
import styles from "./work-chip.module.css";
import { OUTSIDE } from "./work-chip.tsx";

export interface ConnectedRailProps {
  neighbors: readonly GraphNeighbor[];
  /** What the page names already. */
  leftOut?: readonly string[];
  max?: number;
}

/** Everything that an object is linked to. */
export function ConnectedRail({ neighbors, leftOut, max = 10 }: ConnectedRailProps) {
  const openWhy = useWhyOpener();
  const root = useSessionRoot();
  const links = toLinks(neighbors, leftOut);
  if (links.length === 0) return null;
  return (
    <ul>
      {links.slice(0, max).map(({ key, icon: Icon, label, detail, href, external, sha }) => {
        const content = (
          <>
            <Icon size={14} aria-hidden />
            <code>{label}</code>
            {detail && <span>{detail}</span>}
          </>
        );
        return (
          <li key={key}>
            {href ? (
              <UiLink href={href} title={detail} className={styles.link} {...(external && OUTSIDE)}>
                {content}
              </UiLink>
            ) : sha && openWhy ? (
              <PlainButton
                title={detail}
                className={styles.link}
                onClick={() => openWhy(sha, root)}
              >
                {content}
              </PlainButton>
            ) : (
              <span title={detail} className={styles.link}>
                {content}
              </span>
            )}
          </li>
        );
      })}
      {links.length > max && <li className={styles.more}>and {links.length - max} more</li>}
    </ul>
  );
}
