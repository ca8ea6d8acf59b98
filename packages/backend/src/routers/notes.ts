/*
 * Binds the procedures around notes to their handlers: finding unread sessions, reading their
 * words, and writing notes or failures. Publishing and unpublishing have no handler of their own
 * and append their input as the event.
 */
import { memorySettings } from "../memory/settings-view.ts";
import { shareableMemories } from "../memory/shareable.ts";
import { sessionWords, unreadSessions } from "../model/session-words.ts";
import { noteFailure, noteModelUse, writeNote } from "../model/write-note.ts";
import type { Router } from "./router.ts";

export const notesRouter: Router = {
  main: {
    "notes.unread": unreadSessions,
  },
  reader: {
    "notes.settings": memorySettings,
    "notes.shareable": shareableMemories,
    "notes.words": sessionWords,
  },
  writer: {
    "notes.write": writeNote,
    "notes.failed": noteFailure,
    "notes.published": (context, memory) => {
      // The input becomes the event's payload unchanged, so its shape must fit both.
      context.append("quillmere.memory.published", memory);
      return null;
    },
    "notes.unpublished": (context, memory) => {
      context.append("quillmere.memory.unpublished", memory);
      return null;
    },
    "notes.modelUsed": noteModelUse,
  },
};
