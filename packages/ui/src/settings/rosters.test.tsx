// @vitest-environment jsdom
import type { PersonRow } from "@quillmere/schema/procedures/people.ts";
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { SettingsAgentRows } from "./agent-roster.tsx";
import { PersonName, SettingsMembers } from "./people-roster.tsx";

afterEach(cleanup);

const person = (changes: Partial<PersonRow>): PersonRow => ({
  principalId: "p",
  displayName: "Ada",
  member: true,
  sharedThroughGit: false,
  openItemCount: 0,
  sessionCount: 0,
  lastActiveAt: null,
  ...changes,
});

test.each([
  { row: person({}), reads: "Ada0 sessionsno activity yet" },
  { row: person({ openItemCount: 1, sessionCount: 1 }), reads: "1 open issue1 session" },
  { row: person({ displayName: null, openItemCount: 2 }), reads: "Unnamed member2 open issues" },
  { row: person({ sessionCount: undefined }), reads: "Adano activity yet" },
])("a member's row reads $reads", ({ row, reads }) => {
  render(<SettingsMembers people={[row]} />);
  expect(screen.getByTestId("person-row").textContent).toContain(reads);
});

test("people who are no members stand apart, and say why", () => {
  render(<SettingsMembers people={[person({ member: false, sharedThroughGit: true })]} />);
  expect(screen.getByText("No members yet")).toBeTruthy();
  expect(screen.queryByTestId("person-row")).toBeNull();
  expect(screen.getByTestId("person-note").textContent).toContain("Not linked to a member");
});

test("a status comes before a note", () => {
  const status = { status: "invited", label: "Invited", next: "They open the link." } as const;
  render(<PersonName name="Ada" status={status} note="Not a member." />);
  expect(screen.getByTestId("person-next-step").textContent).toBe("They open the link.");
  expect(screen.queryByTestId("person-note")).toBeNull();
});

test("a session without a title is told by its id", () => {
  const recentSessions = [{ entityId: "e", sessionId: "0d5c1f7e-22", title: null }];
  const row = {
    entityId: "a",
    agent: "codex",
    sessionCount: 1,
    lastSessionAt: null,
    recentSessions,
  };
  render(<SettingsAgentRows agents={[row]} />);
  const link = screen.getByRole("link", { name: "session 0d5c1f7e" });
  expect(link.getAttribute("href")).toBe("/sessions/e?sid=0d5c1f7e-22");
});
