// @vitest-environment jsdom

import type { DecisionRow, IssueRailSession } from "@quillmere/schema/procedures/issues.ts";
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { sessionHref } from "../links/hrefs.ts";
import { DecisionLog, type DecisionLogProps } from "./decision-log.tsx";
import { FoldedList } from "./folded-list.tsx";
import { IssueCommitRow } from "./issue-commit-row.tsx";
import { IssueSessionRow } from "./issue-session-row.tsx";

// Each render adds to the same document, so rows left by an earlier case would make
// `getByRole("link")` find several matches and throw.
afterEach(cleanup);

/**
 * Two hours after the session's `lastEventAt`, which is where "2h ago" in the expected texts comes
 * from.
 */
const NOW = Date.parse("2026-11-04T12:00:00Z");
/**
 * The barest session: no title, agent or outcome, and a link that is not inferred. Each case
 * overrides just the fields it is about.
 */
const session: IssueRailSession = {
  entityId: "e",
  sessionId: "s",
  displayTitle: null,
  attributes: {},
  live: false,
  concluded: false,
  lastEventAt: "2026-11-04T10:00:00Z",
  startedAt: "2026-11-04T09:00:00Z",
  outcome: null,
  linkKind: "written",
  evidence: { commits: 0, mentions: 0 },
};

// The expected texts run together, as in "session2h ago", because `textContent` joins neighbouring
// elements without a space. The last case has both 2 commits and 5 mentions and expects only the
// commits.
test.each<{ changes: Partial<IssueRailSession>; says: string }>([
  { changes: {}, says: "Agent session2h agoLeft open: nothing concluded it" },
  { changes: { displayTitle: "Mend totals", live: true }, says: "Mend totals live" },
  {
    changes: {
      outcome: "Rounded once.",
      linkKind: "inferred",
      evidence: { commits: 0, mentions: 1 },
    },
    says: "Agent session2h agoRounded once.Inferred link · 1 mention",
  },
  {
    changes: { outcome: "Done.", linkKind: "inferred", evidence: { commits: 2, mentions: 5 } },
    says: "Agent session2h agoDone.Inferred link · 2 commits",
  },
])("a session's row says $says", ({ changes, says }) => {
  // The whole row is one link, so its text is everything the row says.
  render(<IssueSessionRow session={{ ...session, ...changes }} now={NOW} />);
  expect(screen.getByRole("link").textContent).toBe(says);
});

test("a commit leads to its page only where that is known", () => {
  // The hash is "ab" twenty times, 40 characters, the length of a full SHA-1 commit id.
  const commit = { sha: "ab".repeat(20), message: "Round once", repo: "/home/ada/ledger" };
  render(<IssueCommitRow commit={{ ...commit, remoteUrl: null }} />);
  // Has to run before the second render, since both rows then stand in the same document.
  expect(screen.queryByRole("link")).toBeNull();
  // The remote is given in its SSH form; the row is expected to turn it into a web address without
  // the ".git" ending.
  render(<IssueCommitRow commit={{ ...commit, remoteUrl: "git@github.com:acme/ledger.git" }} />);
  expect(screen.getByRole("link").getAttribute("href")).toBe(
    `https://github.com/acme/ledger/commit/${commit.sha}`,
  );
});

test("a long list shows its rest on a press", () => {
  // Seven items fold to four, which leaves the 3 that the button names. After the press all seven
  // are there and the button is gone.
  const items = [1, 2, 3, 4, 5, 6, 7];
  render(
    <FoldedList items={items} noun="commits">
      {(item) => <li key={item}>{item}</li>}
    </FoldedList>,
  );
  expect(screen.getAllByRole("listitem")).toHaveLength(4);
  fireEvent.click(screen.getByRole("button", { name: "Show 3 more commits" }));
  expect(screen.getAllByRole("listitem")).toHaveLength(7);
  expect(screen.queryByRole("button")).toBeNull();
});

// The title of a session appears only when the log is given that session, and a link only when it
// also gets `sessionLink`.
test.each<{ log: Partial<DecisionLogProps>; link: string | null; says: string }>([
  { log: {}, link: null, says: "DecisionRound once. 1" },
  { log: { decisions: [] }, link: null, says: "Nothing yet" },
  { log: { sessions: [session] }, link: null, says: "DecisionUntitled sessionRound once. 1" },
  {
    log: { sessions: [session], sessionLink: sessionHref },
    link: "/sessions/e?sid=s",
    says: "DecisionUntitled sessionRound once. 1",
  },
])("a log says $says and leads to $link", ({ log, link, says }) => {
  const decision = { citationEventId: "1", memoryType: "Decision", statement: "Round once." };
  // The id "s" is that of the sample session, which is how the log finds it.
  const decisions = [{ ...decision, sessionId: "s" }];
  // `log` is spread last so that a case can replace the decisions, as the one with an empty list
  // does.
  const { container } = render(<DecisionLog decisions={decisions} empty="Nothing yet" {...log} />);
  expect(container.textContent).toBe(says);
  // A missing link gives undefined, which is turned into null to compare with the table.
  expect(screen.queryByRole("link")?.getAttribute("href") ?? null).toBe(link);
});

test("a log of several kinds can show one of them", () => {
  // Without a `sessionId`, as this test is about kinds only.
  const decision = (citationEventId: string, memoryType: string): DecisionRow => ({
    citationEventId,
    memoryType,
    statement: `Said in ${citationEventId}.`,
  });
  const decisions = [decision("1", "Decision"), decision("2", "OwnershipClaim")];
  const { rerender } = render(<DecisionLog decisions={decisions} empty="" />);
  // The name of each choice is its label with the count run on: one ownership claim, and two
  // decisions under "All".
  fireEvent.click(screen.getByRole("radio", { name: "Ownership1" }));
  expect(screen.getByRole("listitem").textContent).toContain("Said in 2.");
  fireEvent.click(screen.getByRole("radio", { name: "All2" }));
  expect(screen.getAllByRole("listitem")).toHaveLength(2);
  // With one decision left there is only one kind, so there is nothing to choose and the choices
  // go.
  rerender(<DecisionLog decisions={decisions.slice(1)} empty="" />);
  expect(screen.queryByRole("radio")).toBeNull();
});
