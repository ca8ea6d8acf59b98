import type { Recap } from "@quillmere/schema/procedures/memory.ts";
import type { ReactNode } from "react";
import { SecondaryButton } from "../controls/button.tsx";
import { Segmented } from "../controls/segmented.tsx";
import { ScreenHeader } from "../screen/screen-header.tsx";
import type { SidebarSession } from "../sessions/sidebar-session.ts";
import { HomeLists } from "./home-lists.tsx";
import type { MyIssue, NeedsYouRow, ReadStatus, Scope } from "./home-model.ts";
import styles from "./home-screen.module.css";
import type { AnswerWaiting } from "./waiting-row.tsx";

export interface HomeScreenProps {
  /** Its reads began a moment ago: it shows nothing yet, so that it opens in one piece. */
  isOpening: boolean;
  /** How the reads behind the sections stand. */
  sections: { needsYou: ReadStatus; issues: ReadStatus };
  needsYou: readonly NeedsYouRow[];
  running: readonly SidebarSession[];
  done: readonly SidebarSession[];
  issues: readonly MyIssue[];
  scope: Scope;
  onScopeChange: (scope: Scope) => void;
  now: number;
  /** Stands above everything. */
  banner?: ReactNode;
  recap?: Recap;
  /** Why nothing at all is there, and what the button says. */
  outage?: { message: string; action: string };
  onRetry: () => void;
  /** Given while there is no repository. */
  onAddRepository?: () => void;
  onNewSession: () => void;
  onOpenSession: (sessionId: string) => void;
  onOpenIssue: (entityId: string) => void;
  onAnswer: AnswerWaiting;
  onSeeSessions: () => void;
  onSeeInbox: () => void;
  onSeeIssues: () => void;
}

const SCOPES = [
  { value: "mine", label: "Mine" },
  { value: "team", label: "Team" },
] as const;

const OUT_OF_REACH = {
  message: "Home could not be read. Check your connection.",
  action: "Try again",
};

/** What needs the reader, what their agents do, what is done, and their issues. */
export function HomeScreen(props: HomeScreenProps) {
  const { isOpening, sections, needsYou, issues, scope, onScopeChange } = props;
  const { outage = OUT_OF_REACH, onRetry } = props;
  const failed = sections.needsYou === "error" && sections.issues === "error";
  return (
    <div className={styles.screen}>
      <ScreenHeader title="Home">
        <Segmented label="Whose sessions" value={scope} options={SCOPES} onChange={onScopeChange} />
      </ScreenHeader>
      {failed && needsYou.length === 0 && issues.length === 0 ? (
        <div className={styles.outage}>
          <p role="alert">{outage.message}</p>
          <SecondaryButton onClick={onRetry}>{outage.action}</SecondaryButton>
        </div>
      ) : (
        !isOpening && <HomeLists {...props} />
      )}
    </div>
  );
}
