/*
 * Shows one session in two ways: as a stack of one-row headers in different states, and as a full
 * conversation view with no page around it. `FACTS` holds what both share, and each header lays
 * one entry of `rowsAt` over it. The thread is built once, when the module loads, by folding a
 * fixed list of inputs through the conversation reducer. Its edits meet their results and their
 * anchor by name, so those names have to stay in step.
 */
import { reduceConversation } from "@quillmere/ui/conversation/fold/reducer.ts";
import { emptyConversation } from "@quillmere/ui/conversation/fold/state.ts";
import {
  agentSays,
  call,
  personSays,
  result,
} from "@quillmere/ui/conversation/fold/test-inputs.ts";
import { viewOf } from "@quillmere/ui/conversation/fold/view.ts";
import { EditAnchorsContext } from "@quillmere/ui/conversation/rows/actions.ts";
import { ConversationView } from "@quillmere/ui/conversation/thread/conversation-view.tsx";
import { SessionTabsBar } from "@quillmere/ui/conversation/thread/session-tabs-bar.tsx";
import type { EditAnchors } from "@quillmere/ui/diff/call-changes.ts";
import { useNow } from "@quillmere/ui/format/time.tsx";
import { ForkSessionButton } from "@quillmere/ui/session/fork-dialog.tsx";
import { SessionHeader, type SessionHeaderProps } from "@quillmere/ui/session/session-header.tsx";
import { WhyOpener } from "@quillmere/ui/why/why-opener.tsx";
import { useState } from "react";
import { Framed, Group, Row } from "./group.tsx";

const ignore = () => undefined;
/**
 * Stands in for the conversation's handlers that are awaited: it gives back a promise that
 * resolves at once with undefined.
 */
const later = async () => undefined;

/**
 * Spread before the props of each row, so a row changes just the fields it names. The `codex` row,
 * for one, replaces agent, repo, worktree and people, and keeps `cwd`.
 */
const FACTS = {
  agent: "claude-code",
  repo: "git@git.example:harbor/ledger.git",
  cwd: "/home/ada/ledger-totals",
  worktree: { branch: "totals", checkout: "/home/ada/ledger" },
  people: ["Ada Moreno", "Sam Okoye", "Priya Nair", "Lin Wu"].map((name) => ({ name })),
};

/**
 * Timestamps are counted back from `now` instead of being written out, so they keep their distance
 * to the present. `minutesAgo(72)` takes off 72 × 60,000 = 4,320,000 ms, and `minutesAgo(840)`
 * lies 14 hours back.
 */
function rowsAt(now: number): Partial<SessionHeaderProps>[] {
  const minutesAgo = (minutes: number) => new Date(now - minutes * 60_000).toISOString();
  return [
    { status: "working", runStartedAt: minutesAgo(72) },
    { status: "working", starting: true, agent: "codex", repo: null, worktree: null, people: [] },
    {
      status: "background",
      background: { jobs: [{ id: "1", kind: "ci", label: "CI", startedAt: minutesAgo(12) }] },
      mode: {
        label: "Accept edits",
        requested: "Auto",
        line: "Edits files on its own, asks before commands.",
        fallback: "Auto is not available here.",
      },
      people: [],
    },
    { status: "needs_input", lastAgentAt: minutesAgo(840), people: [] },
    { status: "needs_input", needsAnswer: 2, people: [] },
    { status: "ended" },
  ];
}

/** A session in one row, in each state that it may be in, and the parts of its page. */
export function SessionRows() {
  // Belongs to the tab bar at the foot of the group. The header rows above it do not read it.
  const [view, setView] = useState<"conversation" | "changes" | "outcome">("conversation");
  const now = useNow();
  return (
    <Group title="A session in one row" wide>
      {rowsAt(now).map((row, place) => (
        <Framed key={place}>
          <div
            style={{
              display: "flex",
              height: 46,
              padding: "0 12px 0 20px",
            }}
          >
            <SessionHeader
              title="Move invoice totals to whole cents"
              status="idle"
              onJumpToAnswer={ignore}
              onStop={ignore}
              onStopBackground={ignore}
              {...FACTS}
              {...row}
            />
          </div>
        </Framed>
      ))}
      <Framed>
        <SessionTabsBar
          view={view}
          onSelect={setView}
          stream="streaming"
          live
          runLine={{ text: "Running on Ada's laptop", tone: "live" }}
        />
      </Framed>
    </Group>
  );
}

/**
 * The name is both the first argument of the call and the file's base name: `edit("totals", …)`
 * points at `/home/ada/ledger-totals/src/totals.ts`. `result` has to be given the same name.
 */
const edit = (name: string, before: string, after: string) =>
  call(name, "Edit", {
    file_path: `${FACTS.cwd}/src/${name}.ts`,
    old_string: before,
    new_string: after,
  });

/**
 * The order matters: each result comes after the edit it answers, and the numbers rise from 0 to
 * 5. Of the two edits, `totals` has an entry in `ANCHORS`, under that same key, and `invoice` has
 * none.
 */
const THREAD = reduceConversation(emptyConversation("claude-code"), [
  personSays(0, "Totals drift by a cent. Store whole cents."),
  agentSays(1, "", edit("totals", "price: number;", "cents: number;")),
  agentSays(2, "", result("totals")),
  agentSays(3, "", edit("invoice", "total(lines)", "totalCents(lines)")),
  agentSays(4, "", result("invoice")),
  agentSays(5, "Amounts are whole cents now, from the first line to the printed total."),
]);

/** The first edit with the lines of the real file. */
const ANCHORS: EditAnchors = new Map([
  [
    "totals",
    {
      path: `${FACTS.cwd}/src/totals.ts`,
      kind: "modified",
      fidelity: "full",
      toolUseId: "totals",
      toolName: "Edit",
      patch: [
        {
          oldStart: 40,
          oldLines: 1,
          newStart: 40,
          newLines: 1,
          lines: ["-price: number;", "+cents: number;"],
        },
      ],
    },
  ],
]);

/** A session without a page around it, with its changes beside the thread. */
export function PlainSession() {
  // `people` is set after the spread of `FACTS` and so wins over it: the view gets the first of
  // the four people.
  return (
    <Group title="A session without a page" wide>
      <Row>
        <ForkSessionButton onOpen={ignore} />
        <ForkSessionButton variant="outline" onOpen={ignore} />
      </Row>
      <EditAnchorsContext value={ANCHORS}>
        <WhyOpener onOpen={ignore}>
          <Framed>
            <div style={{ height: 520 }}>
              <ConversationView
                view={viewOf(THREAD, true)}
                sessionId="plain"
                title="Move invoice totals to whole cents"
                root={FACTS.cwd}
                {...FACTS}
                people={FACTS.people.slice(0, 1)}
                onSend={later}
                onStop={later}
                onFork={later}
              />
            </div>
          </Framed>
        </WhyOpener>
      </EditAnchorsContext>
    </Group>
  );
}
