// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { EnabledRepositoryRow } from "../setup/enabled-repository-row.tsx";
import { GitHubRepository } from "./github-repository.tsx";
import { ParkedWrites } from "./parked-writes.tsx";
import { RefusedWritesSection } from "./refused-writes.tsx";
import { ConnectedTracker } from "./tracker-card.tsx";

afterEach(cleanup);

const works = async () => ({ ok: true, data: null }) as const;
const parked = (
  <ParkedWrites
    groups={[{ owner: "user_priya", name: "Priya", count: 2, oldestAt: "" }]}
    onSendAsMe={works}
    onDiscard={works}
  />
);

test.each([
  {
    opener: "Remove",
    part: (
      <GitHubRepository
        row={{
          fullName: "fernhill/ledger",
          private: true,
          connected: true,
          connectedAt: "2027-01-01T00:00:00Z",
          via: "installation",
          isDefault: false,
          sample: false,
          removedByGitHub: false,
        }}
        now={0}
        canMarkDemo={false}
        onMark={works}
        onRemove={works}
        onRestore={works}
      />
    ),
  },
  {
    opener: "Disconnect Linear",
    part: (
      <ConnectedTracker
        entry={{
          id: "linear",
          displayName: "Linear",
          summary: "",
          connected: true,
          credentialLabel: "",
        }}
        connection={{ scope: {} }}
        status={{
          running: false,
          ok: true,
          neverSynced: true,
          itemsCreated: 0,
          itemsUpdated: 0,
          live: { registered: true },
          skippedScopes: [],
        }}
        now={0}
        onConnect={works}
        onResync={works}
        onDisconnect={works}
        onMove={async () => ({ ok: true, data: { results: [], moved: 0 } })}
      />
    ),
  },
  {
    opener: "Remove ledger",
    leave: "Keep",
    part: (
      <EnabledRepositoryRow
        repository={{ path: "/code/ledger", name: "ledger", repository: null }}
        onRemove={works}
        onShare={undefined}
        onChanged={async () => {}}
      />
    ),
  },
  {
    opener: "Discard",
    part: (
      <RefusedWritesSection
        refused={{ count: 1, reasons: ["Too long."] }}
        onRetry={works}
        onDiscard={works}
      />
    ),
  },
  { opener: "Send as me", part: parked },
  { opener: "Discard", part: parked },
])("the question behind $opener takes the focus and gives it back", ({ opener, leave, part }) => {
  render(part);
  screen.getByRole("button", { name: opener }).focus();
  fireEvent.click(screen.getByRole("button", { name: opener }));
  const way = screen.getByRole("button", { name: leave ?? "Cancel" });
  expect(document.activeElement).toBe(way);
  fireEvent.click(way);
  expect(document.activeElement).toBe(screen.getByRole("button", { name: opener }));
});
