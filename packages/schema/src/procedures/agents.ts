import { NoInput, query } from "./procedure.ts";

/** One harness that worked here, with the sessions that the reader may see. */
export interface AgentRow {
  entityId: string;
  /** The stamp without the launch suffix. */
  agent: string;
  sessionCount: number;
  lastSessionAt: string | null;
  recentSessions: { entityId: string; sessionId: string; title: string | null }[];
}

export const agentProcedures = {
  "agents.list": query(NoInput).answers<AgentRow[]>(),
};
