/*
 * Checks how a workspace works with an outside tracker: writing through to it, only reading from
 * it, moving its own issues there, and pausing after repeated failures. `openWorkspace` gives each
 * test a workspace and two ways to connect: `allow` goes through the consent form to Jira,
 * `giveKey` hands a key to Linear. Both wait for the first sync, so issues are there when they
 * return. The service and its scripted trackers are shared, so an issue changed or created at a
 * tracker in one test is still there in the next.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { HostedService } from "../service.ts";
import { apiOf } from "../test-clients.ts";
import { SCRIPTED_LINEAR_KEY } from "./scripted-tracker.ts";

let service: HostedService;
beforeAll(async () => {
  service = await HostedService.start();
});
afterAll(() => service.stop());

/** A workspace of Ana's, and the ways to connect its trackers. */
function openWorkspace(name: string) {
  // The form names a workspace by its position. The count before adding is the position that the
  // new one gets, so this must be read before `addWorkspace`: with one workspace present, the next
  // is "1".
  const place = String(service.directory.workspaces.length);
  const ana = service.directory.addPerson(`Ana of ${name}`);
  service.directory.addWorkspace(name, [ana]);
  const api = apiOf(ana, service);
  const entry = async (provider: string) =>
    (await api.query("integrations.list")).find(({ id }) => id === provider);
  // Both flags are needed: `running: false` alone would also hold after a first sync that failed,
  // while `neverSynced` turns false only on success.
  const synced = (provider: string) =>
    expect
      .poll(async () => (await entry(provider))?.status)
      .toMatchObject({ running: false, neverSynced: false });
  return {
    ana,
    api,
    entry,
    issues: async () => (await api.query("issues.list")).issues,
    async allow(access: "read" | "write") {
      const body = new URLSearchParams({ place, access });
      await fetch(`${service.url}/settings/integrations`, { method: "POST", body });
      await synced("jira");
    },
    async giveKey() {
      const credential = SCRIPTED_LINEAR_KEY;
      await api.mutate("integrations.connect", { provider: "linear", credential });
      await synced("linear");
    },
  };
}

test("what is changed here is changed at a tracker that allows it", async () => {
  const { ana, api, allow, entry, issues } = openWorkspace("Writes");
  await allow("write");
  expect(await entry("jira")).toMatchObject({
    writable: true,
    connection: { credentialKind: "oauth" },
    status: { live: { registered: true }, skippedScopes: [{ name: "Board" }] },
  });
  // PIER-1 is the oldest issue that the scripted Jira starts with, which is why it is also
  // `issues[0]` at the tracker below.
  const first = (await issues()).find(({ ref }) => ref === "PIER-1");
  const entityId = first?.entityId ?? "";
  expect(first).toMatchObject({ writable: true, provider: "jira" });
  await api.mutate("items.update", { entityId, status: "in_review" });
  await api.mutate("items.prioritize", { entityId, priority: "urgent" });
  await api.mutate("items.assign", { entityId, assigneePrincipalId: ana.principalId });
  // The scripted tracker refuses a title with this word. The title must then stay the same on both
  // sides, while the three changes before it remain.
  const refused = api.mutate("items.update", { entityId, title: "Forbidden" });
  await expect(refused).rejects.toThrow("Jira did not take this issue.");

  expect(service.trackers.get("jira")?.issues[0]).toMatchObject({
    title: first?.title,
    state: { name: "In Review" },
    priorityLabel: "Urgent",
    assignee: { displayName: ana.name },
  });
  const shown = { status: "In Review", statusCategory: "in_review", priorityLabel: "Urgent" };
  const changed = async () => (await issues()).find(({ ref }) => ref === "PIER-1");
  expect(await changed()).toMatchObject({ ...shown, title: first?.title });
  // A full sync reads each issue from the tracker again, so this shows that the changes come back
  // the same, including `in_review`, which the tracker's state type does not tell apart from work
  // in progress.
  await api.mutate("integrations.resync", { provider: "jira", full: true });
  await expect.poll(async () => (await entry("jira"))?.status?.running).toBe(false);
  expect(await changed()).toMatchObject(shown);
});

test("a tracker that may only be read keeps its issues to itself", async () => {
  const { api, allow, entry, issues } = openWorkspace("Reads");
  await allow("read");
  expect(await entry("jira")).toMatchObject({ writable: false });
  const [issue] = await issues();
  expect(issue?.writable).toBe(false);
  const change = api.mutate("items.update", { entityId: issue?.entityId ?? "", status: "done" });
  await expect(change).rejects.toThrow("This issue belongs to Jira. Change it there.");
  // Even a dry run is refused when the only connected tracker may not be written to.
  const move = api.mutate("integrations.moveNativeIssues", { dryRun: true });
  await expect(move).rejects.toThrow("No connected tracker takes issues from Quillmere.");
});

test("the workspace's own issues move to its tracker, and new ones are saved there", async () => {
  const { api, giveKey, entry, issues } = openWorkspace("Moves");
  const own = await api.mutate("items.create", { title: "Read the tide gauge" });
  const bad = await api.mutate("items.create", { title: "Forbidden words" });
  await giveKey();
  // A connection by key has no consent access, so its entry leaves `writable` out instead of
  // setting it to false.
  expect(await entry("linear")).not.toHaveProperty("writable");
  const move = (dryRun: boolean) => api.mutate("integrations.moveNativeIssues", { dryRun });
  // The dry run asks nothing of the tracker's rules, so the title that will be refused counts as
  // `would_move` too.
  expect(await move(true)).toMatchObject({
    moved: 0,
    results: [{ outcome: "would_move" }, { outcome: "would_move" }],
  });
  const reason = "Linear did not take this issue.";
  // A refused issue is reported in its own result, and the call as a whole still succeeds.
  expect(await move(false)).toMatchObject({
    moved: 1,
    results: [
      { ref: own.ref, outcome: "moved" },
      { ref: bad.ref, outcome: "failed", reason },
    ],
  });
  // The old ref still finds the workspace's own issue, which is now done and links to its
  // successor.
  const { issue, description } = await api.query("issues.detail", { entityId: own.ref });
  expect(issue).toMatchObject({ entityId: own.entityId, status: "Done" });
  expect(description).toContain("[HAR-6](https://");
  // The scripted Linear starts with five issues, so the first one created there is HAR-6. The
  // refused one used up no number, which makes the next one HAR-7.
  const moved = (await issues()).find(({ ref }) => ref === "HAR-6");
  expect(moved).toMatchObject({ title: issue.title, status: "Backlog", provider: "linear" });

  const { entityId } = await api.mutate("items.create", { title: "Paint the pier" });
  // Asks by `entityId`, which stays the same while the ref changes once the tracker has saved the
  // issue.
  const refNow = async () => (await api.query("issues.detail", { entityId })).issue.ref;
  await expect.poll(refNow).toBe("HAR-7");
  expect(service.backendFaults).toEqual([]);
});

test("a tracker that fails again and again is left alone for a while", async () => {
  const { api, giveKey, entry } = openWorkspace("Fails");
  await giveKey();
  // The first sync succeeded, so the count starts at zero. Failures one and two set no pause; the
  // third does.
  for (const failures of [1, 2, 3]) {
    service.faults.add({ on: "/linear", status: 503 });
    await api.mutate("integrations.resync", { provider: "linear", full: false });
    await expect
      .poll(async () => (await entry("linear"))?.status)
      .toMatchObject({ running: false, ok: false, lastError: "Linear could not answer now." });
    const paused = (await entry("linear"))?.status?.breakerOpenUntil;
    expect(paused !== undefined).toBe(failures === 3);
  }
});
