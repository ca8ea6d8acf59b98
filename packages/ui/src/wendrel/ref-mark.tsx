import type { WendrelRef, WendrelStep } from "@quillmere/schema/assistant.ts";
import type { ShownStatusCategory } from "@quillmere/schema/issues.ts";
import { FileText, History, Network, Search, SquareTerminal, Users } from "lucide-react";
import type { ReactNode } from "react";
import { StatusIcon } from "../controls/status-icon.tsx";
import { AgentAvatar, AgentGlyph } from "../marks/agent.tsx";
import { BrandIcon } from "../marks/brand-icon.tsx";
import { PersonCircle } from "../marks/person-circle.tsx";
import styles from "./ref-mark.module.css";

/** A tracker's own status word decides where it is clear, else the coarse status. */
export function issueStatusCategory({ status = "", statusGroup }: WendrelRef["meta"] = {}) {
  const word = status.toLowerCase();
  const category: ShownStatusCategory =
    (/cancel|duplicate|won.?t/.test(word) && "canceled") ||
    (word.includes("review") && "in_review") ||
    (/backlog|triage/.test(word) && "backlog") ||
    (statusGroup === "done" && "done") ||
    (statusGroup === "doing" && "in_progress") ||
    "todo";
  return category;
}

/** The kind of a cited object. */
export const RefMark = ({ of }: { of: WendrelRef }) => (
  <span className={styles.mark} data-kind={of.kind}>
    {glyphOf(of)}
  </span>
);

/** What one read looked at. */
export function StepMark({ step }: { step: WendrelStep }) {
  if (step.subject) return <RefMark of={step.subject} />;
  return <span className={styles.mark}>{stepGlyph(step)}</span>;
}

function glyphOf({ kind, label, meta }: WendrelRef): ReactNode {
  switch (kind) {
    case "issue":
      return <StatusIcon category={issueStatusCategory(meta)} label={meta?.status} />;
    case "session":
      return meta?.agent ? <AgentGlyph agent={meta.agent} /> : <SquareTerminal />;
    case "person":
      if (meta?.principal === "agent") return <AgentAvatar agent={label} />;
      return <PersonCircle name={label} size="xs" titled={false} />;
    case "doc":
      return <FileText />;
    default:
      return <BrandIcon name="github" />;
  }
}

function stepGlyph({ what, filter, agent }: WendrelStep): ReactNode {
  switch (what) {
    case "issues":
    case "issue":
    case "ticket":
      return (
        <StatusIcon
          category={
            (filter === "done" && "done") || (filter === "doing" && "in_progress") || "todo"
          }
        />
      );
    case "sessions":
    case "session":
    case "messages":
      return agent ? <AgentGlyph agent={agent} /> : <SquareTerminal />;
    case "docs":
    case "doc_search":
    case "doc":
      return <FileText />;
    case "people":
      return <Users />;
    case "memory":
      return <History />;
    case "graph":
      return <Network />;
    default:
      return <Search />;
  }
}
