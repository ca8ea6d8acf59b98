// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { SessionHeader, type SessionHeaderProps } from "./session-header.tsx";
import { type RunStanding, repositoryLabel, standingWords } from "./session-header-words.ts";

afterEach(cleanup);

const NOW = Date.parse("2026-03-01T12:00:00Z");
const jobs = [{ id: "j", kind: "ci", label: "CI", startedAt: "2026-03-01T11:48:00Z" } as const];
const runStartedAt = "2026-03-01T10:48:00Z";

test.each<[RunStanding, string]>([
  [{ status: "working", runStartedAt }, "Working 1h 12m"],
  [{ status: "working", runStartedAt, runEndedAt: "2026-03-01T11:00:00Z" }, "Working 12m"],
  [{ status: "working", runStartedAt, starting: true }, "Starting"],
  [{ status: "background", background: { jobs } }, "Waiting on CI (12 min)"],
  [{ status: "background", background: { jobs: [] } }, "In background"],
  [{ status: "needs_input", lastAgentAt: "2026-02-28T22:00:00Z" }, "Your turn 14h ago"],
  [{ status: "ended", runStartedAt, lastAgentAt: runStartedAt }, "Ended"],
  [{ status: "idle" }, "Not running"],
])("%j reads %s", (run, words) => {
  const { label, elapsed, age } = standingWords(run, NOW);
  expect([label, elapsed, age].filter(Boolean).join(" ")).toBe(words);
});

test.each([
  ["https://git.example/harbor/ledger.git", "harbor/ledger"],
  [" git@git.example:group/harbor/ledger/ ", "harbor/ledger"],
  ["harbor/ledger", "harbor/ledger"],
  ["ledger", "ledger"],
  ["https://git.example/", undefined],
])("the repository %j reads %j", (repository, label) => {
  expect(repositoryLabel(repository)).toBe(label);
});

const show = (props: Partial<SessionHeaderProps>) =>
  render(<SessionHeader title="Totals" status="idle" onJumpToAnswer={vi.fn()} {...props} />);

test.each<[string, Partial<SessionHeaderProps>, string[]]>([
  ["a repository", { repo: "harbor/ledger", cwd: "/home/ada/x" }, ["harbor/ledger"]],
  ["a folder alone", { cwd: "/home/ada/ledger" }, ["ledger"]],
  [
    "a mode that was not to be had",
    { mode: { label: "Accept edits", requested: "Auto", line: "", fallback: "No Auto here." } },
    ["Accept edits, not Auto"],
  ],
  [
    "five people",
    { people: ["Ada", "Sam", "Priya", "Lin", "Bo"].map((name) => ({ name })) },
    ["Ada", "Sam", "Priya", "+2"],
  ],
  ["questions that wait", { status: "needs_input", needsAnswer: 2 }, ["2 need your answer"]],
])("the row of a session tells %s", (_, props, words) => {
  show(props);
  for (const word of words) expect(screen.getByText(word)).toBeTruthy();
  expect(screen.queryByText("Your turn")).toBeNull();
});

test("a press on the branch copies its name, and says so", async () => {
  const writeText = vi.fn(async () => undefined);
  vi.stubGlobal("navigator", { ...navigator, clipboard: { writeText } });
  show({ worktree: { branch: "totals", checkout: "/home/ada/ledger" }, cwd: "/tmp/totals" });
  const chip = screen.getByRole("button", { name: "totals" });
  expect(chip.title).toBe(
    "Runs in its own worktree at /tmp/totals. /home/ada/ledger does not have these edits until you merge totals. Click to copy the branch name.",
  );
  fireEvent.click(chip);
  expect(await screen.findByText("Copied")).toBeTruthy();
  expect(writeText).toHaveBeenCalledWith("totals");
  vi.unstubAllGlobals();
});
