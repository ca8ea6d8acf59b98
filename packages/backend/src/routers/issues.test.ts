import { randomUUID } from "node:crypto";
import type { PayloadOf } from "@quillmere/schema/events/types.ts";
import type { NewEvent } from "@quillmere/schema/procedures/machine/log.ts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { captured, said, startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;

beforeEach(async () => {
  home = await startTestBackend();
});

afterEach(() => home.stop());

const append = (...events: NewEvent[]) =>
  home.backend.call("log.append", { events, from: "capture" }, home.dana);

async function session(title: string, ...lines: string[]): Promise<string> {
  const sessionId = randomUUID();
  await append(
    captured(home.dana, "quillmere.session.created", { sessionId, title, agent: "codex" }),
    ...lines.map((text) => said(home.dana, sessionId, text, "09:05")),
  );
  return sessionId;
}

function ticket(key: string, more: Partial<PayloadOf<"quillmere.tracker.issue_synced">> = {}) {
  return captured(home.dana, "quillmere.tracker.issue_synced", {
    provider: "linear",
    connectionId: randomUUID(),
    externalId: `id of ${key}`,
    key,
    title: "Mend the pier",
    statusName: "Triage",
    statusCategory: "triage",
    updatedAt: "2026-11-04T08:00:00.000Z",
    ...more,
  });
}

async function listed(ref: string, who = home.dana) {
  const { issues } = await home.backend.call("issues.list", {}, who);
  return issues.find((issue) => issue.ref === ref);
}

test("an issue shows each change at once, and telling it again writes nothing", async () => {
  const { backend, clock, dana, lee } = home;
  const { entityId, ref } = await backend.call("items.create", { title: "Paint it" }, dana);
  expect(ref).toBe("W-1");
  const projectEntityId = randomUUID();
  const change = async () => {
    clock.now += 1000;
    const { principalId } = lee.caller;
    await backend.call("items.update", { entityId, status: "doing" }, dana);
    await backend.call("items.update", { entityId, title: "Paint it blue" }, dana);
    await backend.call("items.prioritize", { entityId, priority: "normal" }, dana);
    await backend.call("items.assign", { entityId, assigneePrincipalId: principalId }, dana);
    await backend.call("items.setProject", { entityId, projectEntityId }, dana);
    return listed(ref);
  };
  const row = await change();
  expect(row).toMatchObject({
    title: "Paint it blue",
    status: "In Progress",
    statusGroup: "doing",
    statusCategory: "in_progress",
    priority: "normal",
    priorityLabel: "Medium",
    projectEntityId,
    writable: true,
    assignee: { name: "Lee", kind: "human" },
  });
  expect(await change()).toEqual(row);
  const stranger = { entityId, assigneePrincipalId: randomUUID() };
  await expect(backend.call("items.assign", stranger, dana)).rejects.toMatchObject({
    code: "BAD_REQUEST",
  });
  await backend.call("items.remove", { entityId }, dana);
  await backend.call("items.remove", { entityId }, dana);
  expect(await listed(ref)).toBeUndefined();
  expect(await backend.call("items.create", { title: "Next" }, dana)).toMatchObject({ ref: "W-2" });
});

test("a list cut short has what was just finished, and else rather what is open", async () => {
  const { backend, clock, dana } = home;
  const make = async (title: string, status: "backlog" | "done") => {
    clock.now += 1000;
    const { entityId } = await backend.call("items.create", { title }, dana);
    await backend.call("items.update", { entityId, status }, dana);
    return entityId;
  };
  const older = await make("Older", "backlog");
  const long = await make("Done long ago", "done");
  const newer = await make("Newer", "backlog");
  const finished = await make("Just finished", "done");
  const idsOf = async (limit?: number) => {
    const { issues, truncated } = await backend.call("issues.list", { limit }, dana);
    return { ids: issues.slice(0, 4).map(({ entityId }) => entityId), truncated };
  };
  expect(await idsOf(3)).toEqual({ ids: [finished, newer, older], truncated: true });
  expect(await idsOf()).toEqual({ ids: [finished, newer, long, older], truncated: false });
});

test("computers of a Local team never give two issues one ref", async () => {
  const { backend, dana } = home;
  const createIn = (more: Partial<typeof dana.workspace>) => {
    const inTeam = { ...dana, workspace: { ...dana.workspace, ...more } };
    return backend.call("items.create", { title: "Here" }, inTeam);
  };
  const [first, second] = [
    await createIn({ name: "Harbor" }),
    await createIn({ isSharedWithTeam: true }),
  ];
  expect(first.ref).toMatch(/^W-\d[A-Z]{3}-1$/);
  expect(second.ref).toBe(first.ref.replace(/1$/, "2"));
});

test("a ticket reads as its newest version says, whatever arrives later, under every key it had", async () => {
  const { backend, dana } = home;
  const assignee = { id: "u1", displayName: "Dana" };
  await append(
    ticket("PIER-7", {
      statusName: "Doing",
      statusCategory: "in_progress",
      assignee,
      labels: ["wood"],
      updatedAt: "2026-11-04T08:30:00.000Z",
    }),
    ticket("PIER-7", { title: "Older", assignee: null }),
  );
  const row = await listed("PIER-7");
  expect(row).toMatchObject({
    kind: "ticket",
    title: "Mend the pier",
    status: "Doing",
    labels: ["wood"],
    provider: "linear",
    writable: false,
    updatedAt: "2026-11-04T08:30:00.000Z",
    assignee: { name: "Dana" },
  });
  // The tracker's Dana may be somebody else, until this workspace is told.
  expect(row?.assignee?.id).not.toBe(dana.caller.principalId);
  const { identity } = await backend.call("issues.list", {}, dana);
  expect(identity.unmerged).toEqual([{ name: "Dana", assigned: 1 }]);

  const moved = { externalId: "id of PIER-7", updatedAt: "2026-11-04T08:40:00.000Z" };
  await append(ticket("DOCK-1", moved));
  const byOldKey = await backend.call("issues.detail", { entityId: "pier-7" }, dana);
  expect(byOldKey.issue).toMatchObject({ entityId: row?.entityId, ref: "DOCK-1" });
});

test("a session works on the issue it is attached to, else on the ticket that it keeps naming", async () => {
  const { backend, dana } = home;
  await append(ticket("SEA-1"), ticket("SEA-2"));
  const about = await session("Waves", "SEA-2 first. UTF-8 UTF-8 UTF-8", "SEA-2 done, see SEA-1");
  const lost = await session("Gulls", "SEA-99 and SEA-99", "Like SEA-1");
  const workOf = async (sessionId: string) => {
    const { sessions } = await backend.call("sessions.list", { attached: true, limit: 200 }, dana);
    return sessions.find((one) => one.sessionId === sessionId)?.work.primary?.ref;
  };
  expect([await workOf(about), await workOf(lost)]).toEqual(["SEA-2", undefined]);
  const { sessions } = await backend.call("issues.detail", { entityId: "SEA-2" }, dana);
  expect(sessions).toMatchObject([{ linkKind: "inferred", evidence: { mentions: 2 } }]);
  expect((await listed("SEA-2"))?.sessionCount).toBe(1);
  const { unresolved } = await backend.call("issues.list", {}, dana);
  expect(unresolved).toEqual({ count: 1, sample: ["SEA-99"] });
  const tree = "a".repeat(40);
  const seen = { root: "/sea", baseTree: tree, headTree: tree, span: "commit" } as const;
  const at = "2026-11-04T09:30:00.000Z";
  const files = [{ path: "waves.txt", status: "modified", added: 1, removed: 0 }] as const;
  const commit = (subject: string) =>
    captured(dana, "quillmere.session.files_changed", {
      sessionId: about,
      ...seen,
      startedAt: at,
      endedAt: at,
      files: [...files],
      commit: { sha: tree, subject },
    });
  await append(commit("SEA-1: count them"), commit("Count SEA-1 twice, SEA-1"));
  expect(await workOf(about)).toBe("SEA-1");
  const worked = await backend.call("issues.detail", { entityId: "SEA-1" }, dana);
  expect(worked.sessions).toMatchObject([{ evidence: { commits: 2, mentions: 1 } }]);

  const { entityId, ref } = await backend.call("items.create", { title: "Count waves" }, dana);
  await backend.call("items.linkSession", { entityId, sessionId: about }, dana);
  expect(await workOf(about)).toBe(ref);
  expect([(await listed("SEA-2"))?.sessionCount, (await listed(ref))?.sessionCount]).toEqual([
    0, 1,
  ]);
  const detail = await backend.call("issues.detail", { entityId }, dana);
  expect(detail.sessions).toMatchObject([{ sessionId: about, linkKind: "written" }]);
});

test("a ticket is changed, commented and attached to in its tracker only", async () => {
  const { backend, dana } = home;
  await append(ticket("ROPE-1"));
  const entityId = (await listed("ROPE-1"))?.entityId ?? "";
  const sessionId = await session("Knots");
  await expect(backend.call("items.update", { entityId, title: "No" }, dana)).rejects.toThrow(
    "This issue belongs to Linear. Change it there.",
  );
  await expect(backend.call("items.comment", { entityId, text: "No" }, dana)).rejects.toThrow(
    "Comments on a synced issue live in its tracker.",
  );
  await expect(backend.call("items.linkSession", { entityId, sessionId }, dana)).rejects.toThrow(
    "Only issues kept in Quillmere can take a session.",
  );
  await backend.call("items.remove", { entityId }, dana);
  await append(ticket("ROPE-1", { title: "Longer", updatedAt: "2026-11-04T09:00:00.000Z" }));
  expect(await listed("ROPE-1")).toBeUndefined();
});

const BUOY = { path: "/code/pier/buoy.txt", status: "added", added: 1, removed: 0 } as const;

test("an issue's page has its comments with whom they name, what was remembered, and the commits", async () => {
  const { backend, dana, lee } = home;
  const { entityId } = await backend.call("items.create", { title: "Buoys" }, dana);
  await backend.call("items.comment", { entityId, text: "Ask @Lee." }, dana);
  const sessionId = await session("Paint buoys");
  await backend.call("items.linkSession", { entityId, sessionId }, dana);
  const remoteUrl = "https://dana:secret@github.com/acme/pier.git";
  await append(
    captured(dana, "quillmere.memory.remembered", { statement: "Red is port", sessionId }),
    captured(dana, "git.commit.session_linked", {
      sessionId,
      remoteUrl,
      sha: "a".repeat(40),
      repo: "pier",
    }),
    captured(dana, "quillmere.session.files_changed", {
      sessionId,
      root: "/code/pier",
      span: "commit",
      files: [BUOY],
      baseTree: "b".repeat(40),
      headTree: "c".repeat(40),
      startedAt: "2026-11-04T09:00:00.000Z",
      endedAt: "2026-11-04T09:00:00.000Z",
      commit: { sha: "a".repeat(40), subject: "Paint them red" },
    }),
  );
  expect(await backend.call("issues.detail", { entityId }, lee)).toMatchObject({
    itemId: entityId,
    comments: [
      { authorName: "Dana", text: "Ask @Lee.", mentions: [{ id: lee.caller.principalId, at: 4 }] },
    ],
    decisions: [{ statement: "Red is port", sessionId }],
    commits: [{ message: "Paint them red", remoteUrl: "https://github.com/acme/pier" }],
  });
  await backend.call("sessions.setVisibility", { sessionId, scope: "restricted" }, dana);
  expect(await backend.call("issues.detail", { entityId }, lee)).toMatchObject({
    issue: { sessionCount: 0 },
    sessions: [],
    decisions: [],
    commits: [],
  });
});
