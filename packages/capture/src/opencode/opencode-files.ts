import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { readableText } from "@quillmere/computer/files/regular-file.ts";
import { isRecord, parsed } from "../harness/json.ts";
import { changeTime, type OpenCodeChange, type OpenCodeStore } from "./opencode-store.ts";

/**
 * The latest sessions, so many of them, are looked at even if their own files did not change: an answer may
 * have grown.
 */
const RECENT = 5;

interface SmallFile {
  /** Ids come from the names of the files. */
  id: string;
  at: number;
}

export function fileStore(storage: string): OpenCodeStore {
  const messagesOf = (session: string) => join(storage, "message", session);
  const partsOf = (message: string) => join(storage, "part", message);
  const touchedAt = async (session: string) => {
    const messages = await filesIn(messagesOf(session));
    const parts = await filesIn(partsOf(messages.at(-1)?.id ?? ""));
    return Math.max(0, ...[...messages, ...parts].map(({ at }) => at));
  };
  return {
    path: storage,
    folders: async () => {
      const sessions = await namesIn(join(storage, "message"));
      return [join(storage, "message"), ...sessions.map(messagesOf)];
    },
    async sessions() {
      const projects = await namesIn(join(storage, "session"));
      const lists = projects.map((project) => filesIn(join(storage, "session", project)));
      const marked = (await Promise.all(lists)).flat().map(async ({ id, at }) => ({
        id,
        at: Math.max(at, await changeTime(messagesOf(id))),
      }));
      const newest = (await Promise.all(marked)).sort((one, other) => other.at - one.at);
      const sessions = newest.map(async ({ id, at }, index) => {
        const changedAt = index < RECENT ? Math.max(at, await touchedAt(id)) : at;
        return { id, changedAt, stamp: String(changedAt) };
      });
      return Promise.all(sessions);
    },
    async changes(session, since) {
      const projects = await namesIn(join(storage, "session"));
      const heads = projects.map((project) =>
        recordsIn(join(storage, "session", project), "session", 0, session),
      );
      const messages = await filesIn(messagesOf(session));
      const parts = messages.map(async ({ id }) => {
        const found = await recordsIn(partsOf(id), "part", since);
        return found.map(({ at, record }) => ({ at, record: { ...record, messageID: id } }));
      });
      return {
        session: (await Promise.all(heads)).flat(),
        messages: await recordsIn(messagesOf(session), "message", since),
        parts: (await Promise.all(parts)).flat(),
      };
    },
  };
}

function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}

async function filesIn(folder: string): Promise<SmallFile[]> {
  const names = (await namesIn(folder)).filter((name) => name.endsWith(".json")).sort();
  return Promise.all(
    names.map(async (name) => ({
      id: basename(name, ".json"),
      at: await changeTime(join(folder, name)),
    })),
  );
}

async function recordsIn(
  folder: string,
  kind: string,
  since: number,
  only?: string,
): Promise<OpenCodeChange[]> {
  const changes: OpenCodeChange[] = [];
  for (const { id, at } of await filesIn(folder)) {
    if (at < since || (only !== undefined && id !== only)) continue;
    const record = parsed(readableText(join(folder, `${id}.json`)) ?? "");
    // Half a file is read again: its end changes it once more.
    if (isRecord(record)) changes.push({ at, record: { ...record, kind, id } });
  }
  return changes;
}
