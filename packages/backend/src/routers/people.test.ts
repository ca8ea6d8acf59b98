/*
 * Checks the order in which people are listed and who gets to know of a person at all. Each test
 * starts a fresh backend, since the first one changes the workspace's members.
 */
import { randomUUID } from "node:crypto";
import { afterEach, beforeEach, expect, test } from "vitest";
import { captured, member, said, startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;

beforeEach(async () => {
  home = await startTestBackend();
});

afterEach(() => home.stop());

test("people are listed with the reader first, then by their last work, then by name", async () => {
  const { backend, dana, lee, workspace } = home;
  // Added as Zoe, then Ana, so the expected Ana before Zoe cannot come from the order of adding.
  workspace.members.push(member("Zoe"), member("Ana"));
  for (const [who, at] of [
    [lee, "09:30"],
    [dana, "09:10"],
  ] as const) {
    const sessionId = randomUUID();
    const created = { sessionId, title: "Work" };
    const events = [
      captured(who, "quillmere.session.created", created),
      said(who, sessionId, "Done", at),
    ];
    await backend.call("log.append", { events, from: "capture" }, who);
  }
  const namesFor = async (who = dana) =>
    (await backend.call("people.list", undefined, who)).map(({ displayName }) => displayName);
  // Lee worked last, at 09:30 against 09:10, yet Dana comes first in her own list. Ana and Zoe
  // have no work and follow by name.
  expect(await namesFor()).toEqual(["Dana", "Lee", "Ana", "Zoe"]);
  expect(await namesFor(lee)).toEqual(["Lee", "Dana", "Ana", "Zoe"]);
});

test("somebody known from a restricted session alone is known to its readers only", async () => {
  const { backend, dana, lee } = home;
  // A new id without a name, which is not among the members: only the session's events can make
  // this person known.
  const guest = { ...lee, caller: { ...lee.caller, principalId: randomUUID(), name: null } };
  const sessionId = randomUUID();
  const events = [
    captured(guest, "quillmere.session.created", { sessionId, title: "Secret" }),
    captured(guest, "quillmere.session.visibility_set", { sessionId, scope: "restricted" }),
  ];
  await backend.call("log.append", { events, from: "capture" }, guest);
  const isKnownTo = async (who = dana) => {
    const people = await backend.call("people.list", undefined, who);
    const principals = await backend.call("principals.list", undefined, who);
    const ids = [
      ...people.map(({ principalId }) => principalId),
      ...principals.map(({ id }) => id),
    ];
    // Counts over both lists, so 2 means once among the people and once among the principals.
    return ids.filter((id) => id === guest.caller.principalId).length;
  };
  expect(await isKnownTo(dana)).toBe(2);
  expect(await isKnownTo(lee)).toBe(0);
});
