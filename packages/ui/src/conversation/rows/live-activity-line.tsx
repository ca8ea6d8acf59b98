import {
  type AgentActivityStatus,
  activityElapsed,
  activityLine,
} from "@quillmere/schema/activity.ts";
import { Hourglass, Sparkle } from "lucide-react";
import { useNow } from "../../format/time.tsx";
import { AgentGlyph } from "../../marks/agent.tsx";
import { Dots } from "./dots.tsx";
import styles from "./live-activity-line.module.css";
import { STEP_ICON } from "./step-icon.ts";

export interface LiveActivityLineProps {
  status?: AgentActivityStatus;
  agent?: string | null;
  /** Whose answer the agent needs, if not the reader's. */
  answerer?: string;
}

/** What the agent does at this moment, and for how long. */
export function LiveActivityLine({ status, agent, answerer }: LiveActivityLineProps) {
  if (!status || status.state === "idle") return null;
  const isWaiting = status.state === "waiting";
  const tool = status.state === "tool" ? status.tool : undefined;
  const Icon = tool ? STEP_ICON[tool.category] : isWaiting ? Hourglass : Sparkle;
  return (
    <p role="status" className={styles.line} data-waiting={isWaiting}>
      <AgentGlyph agent={status.harness ?? agent} />
      <Icon size={14} aria-hidden />
      <span className={styles.words}>{activityLine(status, answerer)}</span>
      {!isWaiting && (
        <>
          <Dots />
          <Elapsed since={status.since} />
        </>
      )}
    </p>
  );
}

/** Not read out: a status that speaks each second is noise. */
function Elapsed({ since }: { since: string }) {
  const now = useNow(Date.now, 1_000);
  return (
    <span className={styles.elapsed} aria-hidden>
      {activityElapsed(since, now)}
    </span>
  );
}
