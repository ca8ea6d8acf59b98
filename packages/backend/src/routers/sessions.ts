/*
 * Maps the names of session operations to the functions that answer them, sorted into main, reader
 * and writer groups plus an after group. Handlers whose signature already fits are listed bare and
 * receive the context and input unchanged; the inline ones unpack sessionId first. The after entry
 * reuses the key of a writer entry, so renaming sessions.setVisibility means changing both.
 */
import { changesAnswer, fileChanges } from "../changes/changes-answer.ts";
import { fileFromRepository } from "../changes/from-repository.ts";
import { docsCiting, docsOfSession } from "../read-models/session-docs.ts";
import { listSessions } from "../read-models/session-list.ts";
import { openSession } from "../read-models/session-lookup.ts";
import { dispatchContext, dispatchSession } from "../runs/dispatch.ts";
import { answerPermission } from "../sessions/answer-permission.ts";
import { attachDoc, detachDoc, knowledgeStates } from "../sessions/docs.ts";
import { renameSession, setProject, setTeam } from "../sessions/filing.ts";
import { forkSession } from "../sessions/fork.ts";
import { postMessage } from "../sessions/post-message.ts";
import { sessionDetail } from "../sessions/session-detail.ts";
import { grantAccess, revokeAccess, setVisibility, sharingView } from "../sessions/sharing.ts";
import { stopRun } from "../sessions/stop.ts";
import type { Router } from "./router.ts";

export const sessionsRouter: Router = {
  main: {
    "sessions.list": listSessions,
    "sessions.detail": (context, { sessionId }) => sessionDetail(context, sessionId),
    "sessions.sharing": (context, { sessionId }) => sharingView(context, sessionId),
    "sessions.docs": (context, { sessionId }) => {
      // The result is dropped, so this call counts only for its effect, such as throwing, and has
      // to come before the docs are read.
      openSession(context, sessionId);
      // Gets only the database handle and the id, not the context, so nothing passed here says who
      // is asking.
      return docsOfSession(context.sql, sessionId);
    },
    "sessions.writtenUp": (context, { sessionId }) => {
      // Same order as in sessions.docs: the session is opened with the full context before the
      // narrower query runs.
      openSession(context, sessionId);
      return docsCiting(context.sql, sessionId);
    },
    "sessions.knowledgeStates": knowledgeStates,
    "sessions.fileFromRepository": fileFromRepository,
    "sessions.dispatchContext": dispatchContext,
    "sessions.fork": forkSession,
  },
  reader: {
    "sessions.changes": changesAnswer,
    "sessions.fileChanges": fileChanges,
  },
  writer: {
    "sessions.answerPermission": answerPermission,
    "sessions.attachDoc": attachDoc,
    "sessions.detachDoc": detachDoc,
    "sessions.dispatch": dispatchSession,
    "sessions.grantAccess": grantAccess,
    "sessions.postMessage": postMessage,
    "sessions.rename": renameSession,
    "sessions.revokeAccess": revokeAccess,
    "sessions.setProject": setProject,
    "sessions.setTeam": setTeam,
    "sessions.setVisibility": setVisibility,
    "sessions.stop": stopRun,
  },
  after: {
    // Docs tell only what everybody may read.
    "sessions.setVisibility": ({ openDocs }) => openDocs.tellChanges(),
  },
};
