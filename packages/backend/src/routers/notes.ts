import { sessionWords, unreadSessions } from "../model/session-words.ts";
import { noteFailure, noteModelUse, writeNote } from "../model/write-note.ts";
import type { Router } from "./router.ts";

export const notesRouter: Router = {
  main: {
    "notes.unread": unreadSessions,
  },
  reader: {
    "notes.words": sessionWords,
  },
  writer: {
    "notes.write": writeNote,
    "notes.failed": noteFailure,
    "notes.modelUsed": noteModelUse,
  },
};
