import { sessionHref } from "../links/hrefs.ts";
import { agentIdentity } from "../marks/agents.ts";
import type { IssueRun } from "./issue-run.ts";
import { RUN_LABEL } from "./run-state.ts";
import { stateSentence } from "./session-state.ts";

/** "Running", "2 running", "Left open". */
export const runLabel = ({ state, running }: IssueRun): string =>
  running > 1 ? `${running} running` : RUN_LABEL[state];

/** The whole meaning of an issue's run. */
export function runSentence({ session, sessions, running }: IssueRun, now: number): string {
  const tail = sessions.length > 1 ? ` ${sessions.length} sessions in all.` : "";
  if (running < 2) return `${stateSentence(session, now)}.${tail}`;
  const agents = sessions.slice(0, running).map(({ attributes }) => attributes.agent);
  const names = new Set(agents.map((agent) => agentIdentity(agent).name));
  return `${running} agents running now: ${[...names].join(", ")}.${tail}`;
}

/** The one session, or all that worked on the issue. */
export function issueSessionsHref(ref: string, { session, sessions }: IssueRun): string {
  return sessions.length === 1
    ? sessionHref(session)
    : `/sessions?issue=${encodeURIComponent(ref)}`;
}
