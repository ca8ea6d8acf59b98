import type { WendrelRef } from "@quillmere/schema/assistant.ts";
import { ArrowUpRight } from "lucide-react";
import type { ComponentProps, ReactElement } from "react";
import { absoluteTime, timeAgo, useNow } from "../format/time.tsx";
import { UiLink } from "../links/link.tsx";
import { agentIdentity } from "../marks/agents.ts";
import { HoverCard } from "../menus/hover-card.tsx";
import styles from "./ref-anchor.module.css";
import { RefMark } from "./ref-mark.tsx";

const OPENS_AFTER_MS = 350;
const CLOSES_AFTER_MS = 100;

/** Commits and repositories have their pages elsewhere. */
const isExternal = ({ href }: WendrelRef): boolean => href.startsWith("https://");

export interface RefAnchorProps extends Omit<ComponentProps<"a">, "href"> {
  of: WendrelRef;
}

/** Opens a cited object. */
export function RefAnchor({ of, ...rest }: RefAnchorProps) {
  const link = { ...rest, href: of.href, "data-kind": of.kind };
  return isExternal(of) ? <a {...link} target="_blank" rel="noreferrer" /> : <UiLink {...link} />;
}

export interface RefLinkProps {
  of: WendrelRef;
  label?: string;
}

/** A cited object as a plain link, in a list of facts. */
export function RefLink({ of, label }: RefLinkProps) {
  return (
    <UiLink href={of.href} className={styles.link} data-id={(!label && isIssue(of)) || undefined}>
      {label || (isIssue(of) ? of.id : of.label)}
    </UiLink>
  );
}

const isIssue = ({ kind }: WendrelRef) => kind === "issue";

/** Says what a cited object is while the pointer rests on it. */
export function RefDetails({ of, children }: { of: WendrelRef; children: ReactElement }) {
  return (
    <HoverCard
      trigger={children}
      openDelay={OPENS_AFTER_MS}
      closeDelay={CLOSES_AFTER_MS}
      side="top"
    >
      <Details of={of} />
    </HoverCard>
  );
}

function Details({ of }: { of: WendrelRef }) {
  const now = useNow();
  const owner = ownerLine(of);
  const date = dateLine(of, now);
  return (
    <div className={styles.details}>
      <p className={styles.kind}>
        <RefMark of={of} />
        {kindLine(of)}
      </p>
      <p className={styles.label}>{of.label}</p>
      {(owner || date) && (
        <p className={styles.facts}>
          {owner}
          {owner && date && ", "}
          {date && (
            <time dateTime={of.meta?.at} title={absoluteTime(of.meta?.at ?? "")}>
              {owner ? date.charAt(0).toLowerCase() + date.slice(1) : date}
            </time>
          )}
        </p>
      )}
      {isExternal(of) && (
        <p className={styles.facts}>
          Opens on GitHub
          <ArrowUpRight size={12} />
        </p>
      )}
    </div>
  );
}

export function kindLine({ kind, meta = {} }: WendrelRef): string {
  const { status, agent, principal, repo } = meta;
  switch (kind) {
    case "issue":
      return status ? `Issue, ${status}` : "Issue";
    case "session":
      return agent ? `${agentIdentity(agent).name} session` : "Session";
    case "doc":
      return "Knowledge doc";
    case "person":
      return principal === "agent" ? "Agent" : "Person";
    case "commit":
      return repo ? `Commit in ${repo}` : "Commit";
    case "repo":
      return "GitHub repository";
  }
}

function ownerLine({ kind, meta }: WendrelRef): string | undefined {
  const owner = meta?.owner;
  if (!owner) return undefined;
  if (kind === "issue") return `Assigned to ${owner}`;
  return kind === "session" ? `Started by ${owner}` : owner;
}

function dateLine({ kind, meta }: WendrelRef, now: number): string | undefined {
  const ago = meta?.at && timeAgo(meta.at, now);
  if (!ago) return undefined;
  if (kind === "commit") return `Committed ${ago}`;
  return kind === "person" ? `Last active ${ago}` : `Updated ${ago}`;
}
