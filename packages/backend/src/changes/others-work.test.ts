import { randomUUID } from "node:crypto";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import type { WorktreeFileChange } from "@quillmere/schema/file-changes.ts";
import type { NewEvent } from "@quillmere/schema/procedures/machine/log.ts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { captured, said, startTestBackend, type TestBackend } from "../test-backend.ts";

const ID = "b".repeat(40);
const NEW_BLOB = "c".repeat(40);

const call = (name: string, input: object): SessionContentBlock[] => [
  { kind: "tool_use", toolUseId: "call", name, input },
];
const ENDS: SessionContentBlock[] = [
  { kind: "tool_result", toolUseId: "call", isError: false, content: "" },
];
const edit = (folder: string) =>
  call("Edit", { file_path: `${folder}/tides.ts`, old_string: "(2)", new_string: "(3)" });
const runs = (command: string) => call("Bash", { command });

type Calls = Record<string, SessionContentBlock[]>;

interface Case {
  what: string;
  /** What both did, by the minute. The file changed in minute 15. */
  own?: (folder: string) => Calls;
  others?: (folder: string) => Calls;
  /** The turn of the other one goes on. */
  isRunning?: boolean;
  /** The other one made the same change in a commit, and its turn was over long ago. */
  isCommitted?: boolean;
  isOwn: boolean;
}

let home: TestBackend;
beforeEach(async () => {
  home = await startTestBackend();
});
afterEach(() => home.stop());

const CASES: Case[] = [
  { what: "edited by the other", others: (at) => ({ "15": edit(at), "16": ENDS }), isOwn: false },
  {
    what: "edited by the other, which still works",
    others: (at) => ({ "15": edit(at), "16": ENDS }),
    isRunning: true,
    isOwn: false,
  },
  {
    what: "edited by both",
    own: (at) => ({ "12": edit(at), "13": ENDS }),
    others: (at) => ({ "15": edit(at), "16": ENDS }),
    isOwn: true,
  },
  {
    what: "written by the other's command, while this one only ran the tests",
    own: () => ({ "12": runs("npm test"), "18": ENDS }),
    others: () => ({ "14": runs("sed -i s/2/3/ tides.ts"), "16": ENDS }),
    isOwn: false,
  },
  {
    what: "written by this one's command, while the other one ran a script",
    own: () => ({ "14": runs("sed -i s/2/3/ tides.ts"), "16": ENDS }),
    others: () => ({ "14": runs("node make.js"), "16": ENDS }),
    isOwn: true,
  },
  {
    what: "perhaps written by scripts of both",
    own: () => ({ "14": runs("node make.js"), "16": ENDS }),
    others: () => ({ "14": runs("node make.js"), "16": ENDS }),
    isOwn: true,
  },
  {
    what: "edited by the other before, and perhaps written by this one's script",
    own: () => ({ "14": runs("node make.js"), "16": ENDS }),
    others: (at) => ({ "10": edit(at), "11": ENDS }),
    isOwn: true,
  },
  { what: "changed by the person, while both worked", isOwn: true },
  { what: "brought by the other's commit", isCommitted: true, isOwn: false },
];

test.each(CASES)("a file that was $what counts for a session: $isOwn", async (one) => {
  const { backend, dana } = home;
  // The ids of events rise with their times, from case to case.
  const hour = String(1 + CASES.indexOf(one)).padStart(2, "0");
  const root = `/app-${randomUUID()}`;
  const at = (minute: number) => `2026-11-04T${hour}:${minute}:00.000Z`;
  const file: WorktreeFileChange = {
    path: `${root}/tides.ts`,
    status: "modified",
    added: 1,
    removed: 1,
    old: "const low = tideAt(2);\n",
    new: "const low = tideAt(3);\n",
    newBlob: NEW_BLOB,
    changedAt: at(15),
  };
  const note = { ...file, path: `${root}/own.md` };
  const trees = { root, baseTree: ID, headTree: ID };
  const sessionOf = (calls: Calls, records: (sessionId: string) => NewEvent[]) => {
    const sessionId = randomUUID();
    const created = { sessionId, title: "Tides", agent: "claude-code", cwd: root };
    const events = [
      captured(dana, "quillmere.session.created", created, `${hour}:10`),
      ...Object.entries(calls).map(([minute, blocks]) =>
        said(dana, sessionId, "", `${hour}:${minute}`, { blocks }),
      ),
      ...records(sessionId),
    ];
    return { sessionId, events };
  };
  const turnOf = (files: WorktreeFileChange[], from: number, to: number) => (sessionId: string) => {
    const times = { startedAt: at(from), endedAt: at(to) };
    const payload = { sessionId, ...trees, ...times, files };
    return [captured(dana, "quillmere.session.files_changed", payload, `${hour}:${to}`)];
  };
  const committed = (sessionId: string) => {
    const times = { startedAt: at(10), endedAt: at(10), span: "commit" as const };
    const payload = { sessionId, ...trees, ...times, commit: { sha: ID }, files: [file] };
    return [captured(dana, "quillmere.session.files_changed", payload, `${hour}:10`)];
  };
  const own = sessionOf(one.own?.(root) ?? {}, turnOf([file, note], 11, 20));
  const records = one.isCommitted ? committed : one.isRunning ? () => [] : turnOf([file], 12, 21);
  const others = sessionOf(one.others?.(root) ?? {}, records);
  const events = [...own.events, ...others.events];
  await backend.call("log.append", { events, from: "capture" }, dana);

  const answer = await backend.call("sessions.changes", { sessionId: own.sessionId }, dana);
  expect(answer.files.map(({ path }) => path)).toEqual([
    ...(one.isOwn ? ["tides.ts"] : []),
    "own.md",
  ]);
  expect(answer.totalFiles).toBe(answer.files.length);
});
