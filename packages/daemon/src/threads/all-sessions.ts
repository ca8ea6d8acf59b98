import type { ProcedureCalls } from "@quillmere/api-client/procedure-calls.ts";
import type { Contract } from "@quillmere/schema/procedures/contract.ts";
import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";

const PAGE = 200;

/** All sessions that a workspace lists for its caller. */
export async function allSessions(
  workspace: Pick<ProcedureCalls<Contract>, "query">,
): Promise<SessionRow[]> {
  const rows: SessionRow[] = [];
  for (let cursor: string | null | undefined; cursor !== null; ) {
    const page = await workspace.query("sessions.list", { limit: PAGE, cursor });
    rows.push(...page.sessions);
    cursor = page.nextCursor;
  }
  return rows;
}
