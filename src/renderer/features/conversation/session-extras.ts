import type { GraphNeighbor } from "@quillmere/schema/procedures/graph.ts";
import type { IssuesPayload } from "@quillmere/schema/procedures/issues.ts";
import type { Principal } from "@quillmere/schema/procedures/principals.ts";
import type {
  SessionKnowledgeState,
  SessionSharingView,
} from "@quillmere/schema/procedures/session-records.ts";
import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import type { AttachTarget } from "@quillmere/ui/session/match-issues.ts";
import type { SessionDocsClient } from "@quillmere/ui/session/session-docs.tsx";
import type { SharingAnswer, SharingChange } from "@quillmere/ui/session/session-sharing.tsx";
import { sessionKnowledgeWords } from "@quillmere/ui/session-state/session-state.ts";
import type { DesktopApi } from "../../lib/procedures.ts";

/** What a session's page shows around the conversation. */
export interface SessionExtras {
  /** Null: it could not be read. Absent where nothing is shared. */
  sharing?: SessionSharingView | null;
  people: Principal[];
  writtenUp: { entityId: string; title: string }[];
  knowledge: SessionKnowledgeState | null;
  /** The conversation with the assistant that started the session. */
  origin: { sessionId: string; title: string | null } | null;
  neighbors: GraphNeighbor[];
  attachTargets: AttachTarget[];
}

interface ReadExtrasOptions {
  sessionId: string;
  entityId: string | null;
  canShare: boolean;
}

/** Reads everything at once. What fails costs only what it would have shown. */
export async function readSessionExtras(
  api: DesktopApi,
  { sessionId, entityId, canShare }: ReadExtrasOptions,
): Promise<SessionExtras> {
  const [sharing, people, writtenUp, knowledge, origin, neighbors, issues] = await Promise.all([
    canShare ? settle(api.query("sessions.sharing", { sessionId }), null) : undefined,
    canShare ? settle(api.query("principals.list"), []) : [],
    settle(api.query("sessions.writtenUp", { sessionId }), []),
    settle(api.query("sessions.knowledgeStates", { sessionIds: [sessionId] }), []),
    settle(api.query("wendrel.origin", { sessionId }), null),
    entityId ? settle(api.query("graph.neighbors", { entityId }), []) : [],
    settle(api.query("issues.list", {}), null),
  ]);
  return {
    ...(canShare && { sharing }),
    people,
    writtenUp,
    origin,
    neighbors,
    knowledge: knowledge[0] ?? null,
    attachTargets: attachTargetsFrom(issues),
  };
}

async function settle<Answer, Fallback>(
  read: Promise<Answer>,
  fallback: Fallback,
): Promise<NonNullable<Answer> | Fallback> {
  try {
    return (await read) ?? fallback;
  } catch {
    return fallback;
  }
}

/** Open issues of our own: no others can hold a session. */
function attachTargetsFrom(answer: Pick<IssuesPayload, "issues"> | null): AttachTarget[] {
  return (answer?.issues ?? [])
    .filter(({ kind, statusGroup }) => kind === "item" && statusGroup !== "done")
    .map(({ entityId, ref, title }) => ({ entityId, ref, title: title || ref }));
}

/** Changes who can see a session, then reads what the backend holds. Never throws. */
export function sharingSend(api: DesktopApi, sessionId: string) {
  const write = (change: SharingChange) => {
    if (change.action === "scope") {
      return api.mutate("sessions.setVisibility", { sessionId, scope: change.scope });
    }
    const { action, principalId } = change;
    const path = action === "add" ? "sessions.grantAccess" : "sessions.revokeAccess";
    return api.mutate(path, { sessionId, principalId });
  };
  return (change: SharingChange): Promise<SharingAnswer> =>
    answerOf(
      write(change).then(() => api.query("sessions.sharing", { sessionId })),
      "Who can see this session could not be changed.",
    );
}

export function sessionDocsClient(api: DesktopApi, sessionId: string): SessionDocsClient {
  return {
    list: () => api.query("sessions.docs", { sessionId }),
    allDocs: () => api.query("docs.list", {}),
    attach: (docEntityId, mode) =>
      answerOf(
        api.mutate("sessions.attachDoc", { sessionId, docEntityId, mode }),
        "The doc could not be attached.",
      ),
    detach: (docEntityId) =>
      answerOf(
        api.mutate("sessions.detachDoc", { sessionId, docEntityId }),
        "The doc could not be detached.",
      ),
  };
}

/** The answer, or the sentence that says why there is none. */
async function answerOf<Data>(
  call: Promise<Data>,
  fallback: string,
): Promise<{ ok: true; data: Data } | { ok: false; error: string }> {
  try {
    return { ok: true, data: await call };
  } catch (failure) {
    return { ok: false, error: ipcSentence(failure, fallback) };
  }
}

/** What Knowledge has of a session. */
export function knowledgeLine(state: SessionKnowledgeState | null): { line: string } | undefined {
  return state ? { line: sessionKnowledgeWords(state).long } : undefined;
}
