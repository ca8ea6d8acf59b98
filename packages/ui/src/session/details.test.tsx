// @vitest-environment jsdom
import type { GraphNeighbor } from "@quillmere/schema/procedures/graph.ts";
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { ConclusionBlock } from "./claims.tsx";
import { toLinks } from "./connected-links.ts";
import { SessionDetailsRail, type SessionDetailsRailProps } from "./details-rail.tsx";
import { githubCommitUrl } from "./github-commit.ts";

afterEach(cleanup);

const SHA = "4F1C9A27d0";

test.each([
  ["git@github.com:Fernhill/ledger.git", "Fernhill/ledger"],
  ["ssh://git@github.com/fernhill/ledger", "fernhill/ledger"],
  ["https://token@GitHub.com/fernhill/ledger.git/", "fernhill/ledger"],
  ["https://github.com/fernhill/ledger/tree/main", undefined],
  ["https://github.com.evil.example/fernhill/ledger", undefined],
  ["https://github.com/../ledger", undefined],
])("a commit of %s", (remote, repository) => {
  const page = repository && `https://github.com/${repository}/commit/4f1c9a27d0`;
  expect(githubCommitUrl(SHA, null, remote)).toBe(page);
});

const neighbor = (neighborType: string, neighborSourceId: string, attributes = {}) => ({
  neighborId: `${neighborType}-${neighborSourceId}`,
  neighborType,
  neighborSourceId,
  neighborAttributes: attributes,
});

test("neighbours become links, each once, without what the page names or can't open", () => {
  const commit = neighbor("Commit", "c", { sha: SHA });
  const neighbors: GraphNeighbor[] = [
    neighbor("Ticket", "FER-1"),
    neighbor("Ticket", "FER-2"),
    commit,
    commit,
    neighbor("Decision", "d", { statement: "x".repeat(80) }),
    neighbor("Person", "ada"),
    neighbor("Item", "i"),
  ];
  const links = toLinks(neighbors, ["FER-1"]);
  expect(links.map(({ label, href }) => [label, href])).toEqual([
    ["FER-2", "/ask?q=FER-2"],
    ["4F1C9A27", undefined],
    ["Decision", "/knowledge#d"],
  ]);
  expect(links[2]?.detail).toHaveLength(72);
});

const openRail = (props: Partial<SessionDetailsRailProps>) =>
  render(<SessionDetailsRail open runState="done" harness="Codex" {...props} />);

test("what was written up takes the place of what Knowledge will do", () => {
  const knowledge = { line: "Not summarized yet." };
  openRail({ knowledge, writtenUp: [{ entityId: "d", title: "Money" }] });
  expect(screen.queryByText("Not summarized yet.")).toBeNull();
  expect(screen.getByRole("link", { name: "Money" })).toBeTruthy();
});

test("a session that is connected to its own issue alone has nothing more to name", () => {
  const work = { kind: "ticket", ref: "FER-1", title: "Totals", url: null, entityId: "t" } as const;
  openRail({ work, neighbors: [neighbor("Ticket", "FER-1")] });
  expect(screen.queryByText("Connected")).toBeNull();
});

test("a repository that is only a folder has no row", () => {
  openRail({ repository: "/home/ada/ledger", kind: "captured" });
  expect(screen.queryByText("Repository")).toBeNull();
  expect(screen.getByText("Captured")).toBeTruthy();
  expect(screen.getByText("Not attached to an issue")).toBeTruthy();
});

test("nobody is warned of a missing issue before the session's own is read", () => {
  const { rerender } = openRail({ isReading: true });
  expect(screen.queryByText("Not attached to an issue")).toBeNull();
  rerender(<SessionDetailsRail open runState="done" harness="Codex" />);
  expect(screen.getByText("Not attached to an issue")).toBeTruthy();
});

test("a conclusion lists what was decided, what is open and what led nowhere", () => {
  const claim = (text: string) => ({ text, citations: ["01"] });
  const distillate = {
    outcome: claim("Totals are right."),
    decisions: [claim("Round once.")],
    openQuestions: [claim("Who tells finance?")],
    deadEnds: [claim("Floats.")],
  };
  render(<ConclusionBlock distillate={distillate} resolve={() => undefined} />);
  const groups = screen.getAllByRole("heading", { level: 3 }).map((heading) => {
    return [heading.textContent, heading.nextElementSibling?.textContent];
  });
  expect(groups).toEqual([
    ["Decisions made here", expect.stringContaining("Round once.")],
    ["Still open", expect.stringContaining("Who tells finance?")],
    [expect.stringMatching(/^Dead ends/), expect.stringContaining("Floats.")],
  ]);
});
