import { randomUUID } from "node:crypto";
import { teamPrincipalId } from "@quillmere/api-client/team-principal.ts";
import type { HostedIssue } from "@quillmere/schema/hosted-import.ts";
import { IssueShareImport, type IssueSharePublish } from "@quillmere/schema/issue-share.ts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { captured, startTestBackend, type TestBackend } from "../test-backend.ts";

const REPO = "acme/pier";
/** Two computers: Dana's, and a teammate's. */
let here: TestBackend;
let there: TestBackend;

beforeEach(async () => {
  [here, there] = await Promise.all([startTestBackend(), startTestBackend()]);
});
afterEach(() => Promise.all([here.stop(), there.stop()]));

const published = (from: TestBackend) =>
  from.backend.call("issueShare.publish", { repo: REPO }, from.dana);

/** What the git side makes of it. */
const parcel = (
  { owner, displayName, home: from, principals, items, projects }: IssueSharePublish,
  more: Partial<IssueShareImport> = {},
) =>
  IssueShareImport.parse({
    repo: REPO,
    owner,
    displayName,
    from,
    principals,
    events: [...items.flatMap(({ events }) => events), ...Object.values(projects).flat()],
    items: items.flatMap(({ itemId, origin }) => (origin ? [] : [itemId])),
    ...more,
  });
const take = (into: TestBackend, given: IssueShareImport) =>
  into.backend.call("issueShare.import", given, into.dana);
const refsIn = async ({ backend, dana }: TestBackend) =>
  (await backend.call("issues.list", {}, dana)).issues.map(({ title, status }) => [title, status]);

test("a teammate's issues come in once, change with them, and go when they are taken back", async () => {
  const { backend, dana } = here;
  const { entityId } = await backend.call("items.create", { title: "Paint the pier" }, dana);
  const secret = await backend.call("items.create", { title: "Surprise" }, dana);
  const scope = { itemId: secret.entityId, scope: "restricted" } as const;
  const restrict = captured(dana, "quillmere.item.visibility_set", scope, "09:10");
  await backend.call("log.append", { events: [restrict], from: "git" }, dana);

  const first = await published(here);
  expect(first.withheld).toEqual([secret.entityId]);
  // Whoever may read the issue may read what was done to it.
  expect(first.items[0]?.events).toMatchObject([{ securable: { kind: "item", id: entityId } }]);
  const result = await take(there, parcel(first));
  expect(result).toMatchObject({ inserted: 1, refused: [], shown: [entityId], retired: [] });
  expect(await take(there, parcel(first))).toMatchObject({ inserted: 0, duplicate: 1, shown: [] });

  // The teammate works on it: what they did goes back to whom it came from.
  there.clock.now += 1000;
  await there.backend.call("items.update", { entityId, status: "doing" }, there.dana);
  await there.backend.call("items.comment", { entityId, text: "Blue?" }, there.dana);
  const answer = await published(there);
  expect(answer.items).toMatchObject([{ origin: { owner: first.owner, repo: REPO } }]);
  await take(here, parcel(answer));
  expect(await refsIn(here)).toContainEqual(["Paint the pier", "In Progress"]);
  const news = await backend.call("inbox.view", { box: "unread" }, dana);
  expect(news.map(({ kind }) => kind)).toEqual(["comment", "item_status"]);

  expect(await take(there, parcel(first, { items: [] }))).toMatchObject({ retired: [entityId] });
  expect(await refsIn(there)).toEqual([]);
  expect((await published(there)).items).toEqual([]);
  await take(there, parcel(first));
  const gone = { repo: REPO, owner: null, reason: "owner_gone" } as const;
  const retire = () => there.backend.call("issueShare.retire", gone, there.dana);
  expect([await retire(), await retire()]).toEqual([{ retired: [entityId] }, { retired: [] }]);
  expect(await refsIn(there)).toEqual([]);
});

test("a teammate's parcel speaks for nobody else, and reaches no issue that is not shared", async () => {
  const { backend, dana } = there;
  const mine = await backend.call("items.create", { title: "Mine alone" }, dana);
  const owner: string = randomUUID();
  const stranger = { ...here.dana, caller: { ...here.dana.caller, principalId: owner } };
  const made = (itemId: string, by = stranger) =>
    captured(by, "quillmere.item.created", {
      itemId,
      ref: "W-900",
      title: "Not so",
      status: "done",
    });
  const session = { sessionId: randomUUID(), title: "No issue" };
  const events = [
    made(mine.entityId),
    made(randomUUID(), dana),
    captured(stranger, "quillmere.session.created", session),
  ];
  const reader = { id: dana.caller.principalId, kind: "human", displayName: "Dana" } as const;
  const given = { repo: REPO, owner, displayName: "Eve", from: { ...here.workspace } };
  const items = [mine.entityId];
  const { refused, inserted, shown } = await take(
    there,
    IssueShareImport.parse({ ...given, events, items, principals: [reader] }),
  );
  expect([inserted, shown]).toEqual([0, []]);
  expect(refused.map(({ reason }) => reason)).toEqual([
    "Somebody else made this issue.",
    "This event is not the teammate's own.",
    "Only what happens to issues and projects is shared.",
  ]);
  expect(await refsIn(there)).toEqual([["Mine alone", "Backlog"]]);
});

test("a parcel speaks for one person, whomever else it names", async () => {
  const { backend, dana, lee, workspace } = there;
  const { entityId: itemId } = await backend.call("items.create", { title: "Ropes" }, dana);
  const [owner, agent]: string[] = [randomUUID(), randomUUID()];
  const comment = (principalId = "", text = "") => {
    const by = { ...dana, caller: { ...dana.caller, principalId } };
    const commentId = randomUUID();
    return captured(by, "quillmere.item.comment_posted", { itemId, commentId, text });
  };
  const named = (id = "", kind = "human") => ({ id, kind, displayName: "Somebody" });
  const events = [
    comment(owner, "Mine"),
    comment(agent, "My agent's"),
    comment(lee.caller.principalId, "Lee's"),
  ];
  const given = {
    repo: REPO,
    owner,
    displayName: "Eve",
    from: { ...workspace },
    events,
    items: [],
  };
  const refused = [{ id: events[2]?.id, reason: "This event is not the teammate's own." }];
  for (const kind of ["human", "agent"]) {
    const others = [named(lee.caller.principalId, kind), named(randomUUID())];
    const principals = [named(owner), named(agent, "agent"), ...others];
    expect(await take(there, IssueShareImport.parse({ ...given, principals }))).toMatchObject({
      refused,
    });
  }
  const hosted = { ...dana, workspace: { ...workspace, side: "hosted" as const } };
  const parcelOfEve = IssueShareImport.parse({ ...given, principals: [] });
  await expect(backend.call("issueShare.import", parcelOfEve, hosted)).rejects.toThrow("by itself");
});

test("whom a teammate names in an issue is the same person on each computer", async () => {
  const teamOf = (userId: string) => ({ orgId: "org_pier", userId });
  const idOf = (userId: string) => teamPrincipalId("org_pier", userId);
  const seat = ({ backend, dana, workspace }: TestBackend, userId: string, other: string) => {
    const me = { principalId: dana.caller.principalId, name: userId };
    const members = [me, { principalId: idOf(other), name: other }];
    const caller = { ...dana.caller, ...me, teamId: idOf(userId) };
    return { backend, as: { ...dana, workspace: { ...workspace, members }, caller } };
  };
  const ana = seat(here, "user_ana", "user_ben");
  const ben = seat(there, "user_ben", "user_ana");
  const send = async (from: typeof ana, into: typeof ana, team: IssueShareImport["team"]) => {
    const given = await from.backend.call("issueShare.publish", { repo: REPO }, from.as);
    await into.backend.call("issueShare.import", parcel(given, { team }), into.as);
    const { issues } = await into.backend.call("issues.list", {}, into.as);
    return issues.map(({ assignee }) => assignee?.name);
  };

  const { entityId } = await ana.backend.call("items.create", { title: "Ropes" }, ana.as);
  const assign = ({ backend, as }: typeof ana, principalId: string) =>
    backend.call("items.assign", { entityId, assigneePrincipalId: principalId }, as);
  await assign(ana, idOf("user_ben"));
  const text = "@user_ben Can you?";
  await ana.backend.call("items.comment", { entityId, text }, ana.as);
  expect(await send(ana, ben, teamOf("user_ana"))).toEqual(["user_ben"]);
  const news = await ben.backend.call("inbox.view", { box: "unread" }, ben.as);
  expect(news.map(({ kind }) => kind)).toEqual(["comment", "item_assigned"]);

  here.clock.now += 1000;
  await assign(ana, ana.as.caller.principalId);
  expect(await send(ana, ben, teamOf("user_ana"))).toEqual(["user_ana"]);
});

test("issues of a hosted workspace become a Local team's once, and later comments follow", async () => {
  const { backend, dana } = here;
  const comment = { commentId: "c1", text: "Both sides.", authorName: "Priya", mine: false };
  const issue = (ref: string, more: Partial<HostedIssue> = {}): HostedIssue => ({
    hostedEntityId: randomUUID(),
    ref,
    title: `About ${ref}`,
    description: "Rust.",
    status: "In Progress",
    priority: "high",
    labels: ["steel"],
    links: [],
    sessions: [],
    assigneePrincipalId: null,
    assigneeName: "Priya",
    project: "Harbour",
    parentRef: null,
    createdAt: "2026-10-01T09:00:00Z",
    url: "https://app.example/issues/1",
    comments: [{ ...comment, occurredAt: "2026-10-02T09:00:00Z" }],
    ...more,
  });
  const issues = [issue("H-2", { parentRef: "H-1" }), issue("H-1"), issue("ENG-4")];
  const bring = () => backend.call("hosted.importIssues", { workspace: "Fernhill", issues }, dana);
  expect(await bring()).toMatchObject({
    created: ["H-2", "H-1"],
    already: [],
    unassigned: ["Priya"],
    skipped: [{ ref: "ENG-4" }],
  });
  const detail = await backend.call("issues.detail", { entityId: "H-2" }, dana);
  expect(detail).toMatchObject({
    issue: { status: "In Progress", priority: "high", labels: ["steel"] },
    description: "Rust.\n\nBrought from Fernhill: https://app.example/issues/1",
    comments: [{ text: "Priya: Both sides." }],
  });
  const [first] = issues;
  first?.comments.push({ ...comment, commentId: "c2", occurredAt: "2026-10-03T09:00:00Z" });
  const again = { created: [], already: ["H-2", "H-1"], commentsAdded: 1 };
  expect(await bring()).toMatchObject(again);
});
