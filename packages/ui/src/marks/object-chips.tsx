import type { ShownStatusCategory } from "@quillmere/schema/issues.ts";
import type { ReactNode } from "react";
import { StatusIcon } from "../controls/status-icon.tsx";
import { profileHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import { AgentGlyph } from "./agent.tsx";
import styles from "./object-chips.module.css";
import { PersonCircle } from "./person-circle.tsx";
import { PlaceIcon } from "./place-icon.tsx";
import { RunDot } from "./run-dot.tsx";

interface ObjectChipProps {
  href: string;
  /** All of it, on hover. */
  title: string;
  children: ReactNode;
}

/** Something of the workspace, named inside a text and sized from it. */
function ObjectChip({ href, title, children }: ObjectChipProps) {
  return (
    <UiLink href={href} title={title} className={styles.chip}>
      {children}
    </UiLink>
  );
}

export interface IssueChipProps {
  href: string;
  /** Its reference: "FER-128". */
  issueRef: string;
  /** Left out where the reference says enough. */
  title?: string;
  status: string;
  category: ShownStatusCategory;
}

export function IssueChip({ href, issueRef, title, status, category }: IssueChipProps) {
  const whole = title ? `${issueRef}: ${title} (${status})` : `${issueRef} (${status})`;
  return (
    <ObjectChip href={href} title={whole}>
      <StatusIcon category={category} label={status} />
      <code>{issueRef}</code>
      {title && <span>{title}</span>}
    </ObjectChip>
  );
}

export interface SessionChipProps {
  href: string;
  title: string;
  agent: string | null | undefined;
  /** An agent works in it now. */
  live?: boolean;
  /** Said on hover, behind the title. */
  hint?: string;
}

export function SessionChip({ href, title, agent, live, hint }: SessionChipProps) {
  return (
    <ObjectChip href={href} title={hint ? `${title}. ${hint}` : title}>
      <AgentGlyph agent={agent} />
      <span>{title}</span>
      {live && <RunDot tone="run" label="Live" />}
    </ObjectChip>
  );
}

export function DocChip({ href, title }: { href: string; title: string }) {
  return (
    <ObjectChip href={href} title={title}>
      <PlaceIcon kind="doc" />
      <span>{title}</span>
    </ObjectChip>
  );
}

export function PersonChip({ principalId, name }: { principalId: string; name: string }) {
  return (
    <ObjectChip href={profileHref(principalId)} title={name}>
      <PersonCircle name={name} size="xs" titled={false} />
      <span>{name}</span>
    </ObjectChip>
  );
}

/** A name with nothing behind it for this reader: never a link. */
export function MissingChip({ title, children }: { title: string; children: ReactNode }) {
  return (
    <span title={title} className={styles.missing}>
      {children}
    </span>
  );
}
