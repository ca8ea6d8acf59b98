/*
 * Follows projects and teams through creation, change and removal. All tests share one backend, so
 * what one creates is still there for the next; they pick their own issues by `ref` or look inside
 * one project or team.
 */
import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import { startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;

beforeAll(async () => {
  home = await startTestBackend();
});

afterAll(() => home.stop());

test("a project keeps what its form says, and what is emptied there is gone", async () => {
  const { backend, dana, lee } = home;
  // Lee leads although Dana creates the project, and the order of the two must survive.
  const leads = [lee.caller.principalId, dana.caller.principalId];
  const made = await backend.call(
    "projects.create",
    { name: "  Pier  ", description: "For boats.", hue: 230, leadPrincipalIds: leads },
    dana,
  );
  const { entityId } = made;
  expect(made).toMatchObject({ name: "Pier", description: "For boats.", hue: 230 });
  expect(made.leads.map(({ id }) => id)).toEqual(leads);

  // An empty description is read back as null and an empty list clears the leads. `hue` is left
  // out, which keeps 230.
  const emptied = { entityId, name: "Harbour", description: "", leadPrincipalIds: [] };
  await backend.call("projects.update", emptied, lee);
  await backend.call("projects.archive", { entityId, archived: true }, lee);
  const { project } = await backend.call("projects.detail", { entityId }, dana);
  expect(project).toMatchObject({
    name: "Harbour",
    description: null,
    hue: 230,
    leads: [],
    archived: true,
  });
  // An id that belongs to nobody known is refused, not dropped from the list.
  const stranger = { name: "Theirs", leadPrincipalIds: [randomUUID()] };
  await expect(backend.call("projects.create", stranger, dana)).rejects.toMatchObject({
    code: "BAD_REQUEST",
  });
});

test("a deleted project lets go of its issues", async () => {
  const { backend, dana } = home;
  const { entityId } = await backend.call("projects.create", { name: "Short" }, dana);
  const input = { title: "Paint it", projectEntityId: entityId };
  const issue = await backend.call("items.create", input, dana);
  const before = await backend.call("projects.detail", { entityId }, dana);
  expect(before.issues.map(({ ref }) => ref)).toEqual([issue.ref]);

  await backend.call("projects.remove", { entityId }, dana);
  await expect(backend.call("projects.detail", { entityId }, dana)).rejects.toMatchObject({
    code: "NOT_FOUND",
  });
  // The issue outlives its project and merely loses the link.
  const { issues } = await backend.call("issues.list", {}, dana);
  expect(issues.find(({ ref }) => ref === issue.ref)?.projectEntityId).toBeNull();
});

test("a team shows its own open issues and the work of its members, whoever they are by then", async () => {
  const { backend, dana, lee } = home;
  const [danaId, leeId] = [dana.caller.principalId, lee.caller.principalId];
  const team = await backend.call(
    "teams.create",
    { name: "Crew", memberPrincipalIds: [danaId] },
    dana,
  );
  const { entityId } = team;
  const issue = await backend.call("items.create", { title: "Mend the crane" }, dana);
  // Lee is not in the team yet, so this issue must stay out of its list until he joins.
  const assigned = { entityId: issue.entityId, assigneePrincipalId: leeId };
  await backend.call("items.assign", assigned, dana);
  const workOf = async () => {
    const { team, issues, members } = await backend.call("teams.detail", { entityId }, dana);
    expect(team.openIssueCount).toBe(issues.length);
    // Refs are sorted, so the order of a team's issues is not tested here.
    return { refs: issues.map(({ ref }) => ref).toSorted(), members: members.map(({ id }) => id) };
  };
  expect(await workOf()).toEqual({ refs: [], members: [danaId] });
  const own = { title: "Oil the winch", teamEntityId: entityId };
  const winch = await backend.call("items.create", own, dana);
  const given = { entityId: winch.entityId, assigneePrincipalId: danaId };
  // First the issue belongs to the team alone, then to a member as well. It matches twice in the
  // second round and must still be listed once.
  for (const isGiven of [false, true]) {
    if (isGiven) await backend.call("items.assign", given, dana);
    expect(await workOf()).toEqual({ refs: [winch.ref], members: [danaId] });
  }

  // Adding Lee a second time must neither fail nor list him twice.
  for (const _ of [1, 2]) {
    await backend.call("teams.addMember", { entityId, principalId: leeId }, dana);
  }
  await backend.call("teams.removeMember", { entityId, principalId: danaId }, dana);
  // The crane comes in with its assignee Lee. The winch stays although Dana has left, as it
  // belongs to the team itself.
  expect(await workOf()).toEqual({ refs: [issue.ref, winch.ref], members: [leeId] });
});
