import type { AgentRow } from "@quillmere/schema/procedures/agents.ts";
import { plural } from "@quillmere/schema/words.ts";
import { RelativeTime } from "../format/time.tsx";
import { sessionHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import { AgentBadge } from "../marks/agent.tsx";
import styles from "./roster.module.css";
import { SettingsEmpty, SettingsRows, SettingsSectionBlock } from "./settings-rows.tsx";

export function SettingsAgents({ agents }: { agents: readonly AgentRow[] }) {
  return (
    <SettingsSectionBlock title="Agents" detail="Every agent seen working in this workspace.">
      {agents.length === 0 ? (
        <SettingsEmpty
          title="No agents seen yet"
          body="Agents appear here the first time one works in this workspace, with every session it has run."
        />
      ) : (
        <SettingsRows>
          <SettingsAgentRows agents={agents} />
        </SettingsRows>
      )}
    </SettingsSectionBlock>
  );
}

export interface SettingsAgentRowsProps {
  agents: readonly AgentRow[];
  focusedId?: string;
  /** Only the focused row shows its agent's colours. */
  muteAgentMarks?: boolean;
}

export function SettingsAgentRows({ agents, focusedId, muteAgentMarks }: SettingsAgentRowsProps) {
  return (
    <ul>
      {agents.map(({ entityId, agent, sessionCount, lastSessionAt, recentSessions }) => (
        <li
          key={entityId}
          className={`${styles.line} ${styles.agent}`}
          data-focused={entityId === focusedId ? "" : undefined}
          data-testid="agent-row"
        >
          <div className={styles.head}>
            <AgentBadge agent={agent} strong muted={muteAgentMarks && entityId !== focusedId} />
            <span className={styles.count}>{plural(sessionCount, "session")}</span>
            {lastSessionAt && (
              <span className={styles.count}>
                last <RelativeTime iso={lastSessionAt} />
              </span>
            )}
          </div>
          {recentSessions.length > 0 && (
            <ul>
              {recentSessions.map((session) => (
                <li key={session.entityId}>
                  <UiLink href={sessionHref(session)} className={styles.session}>
                    {session.title || `session ${session.sessionId.slice(0, 8)}`}
                  </UiLink>
                </li>
              ))}
            </ul>
          )}
        </li>
      ))}
    </ul>
  );
}
