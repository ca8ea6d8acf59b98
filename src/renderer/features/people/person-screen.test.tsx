// @vitest-environment jsdom
import type { TeammateLiveRow, TeammatePublishedRow } from "@quillmere/schema/bridge/teammates.ts";
import type { PersonRow } from "@quillmere/schema/procedures/people.ts";
import { teammateRow } from "@quillmere/ui/sessions/test-sessions.ts";
import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeAll, expect, test } from "vitest";
import { App } from "../../shell/app.tsx";
import { TestBridge } from "../../test-bridge.ts";
import features from "./index.tsx";

beforeAll(async () => {
  for (const { Component } of features) await Component.preload?.();
});
afterEach(cleanup);
// The test page lays nothing out.
Element.prototype.scrollIntoView = () => {};

const person = (principalId: string, displayName: string): PersonRow => ({
  principalId,
  displayName,
  member: true,
  sharedThroughGit: false,
  openItemCount: 0,
  lastActiveAt: null,
});
const shared: TeammatePublishedRow = {
  sessionId: "s",
  owner: "priyas-laptop",
  by: "Priya Nair",
  principalIds: ["priya"],
  title: "Chart the shoals",
  agent: "gemini",
  repo: "https://git.example.com/fernhill/ledger.git",
  createdAt: "2026-11-04T08:00:00.000Z",
  published: "2026-11-04T09:00:00.000Z",
};

const DATA: Record<string, unknown> = {
  "people.list": [person("ada", "Ada Moreno"), person("priya", "Priya Nair")],
  "issues.list": { issues: [] },
  "sessions.list": { sessions: [], nextCursor: null },
  "principals.me": { principalId: "ada" },
};

function openPage(id: string, live: TeammateLiveRow[] = []) {
  const background = new TestBridge({
    answer: (path) => ({ ok: true, data: DATA[path] ?? [] }),
    members: {
      teammates: { sessions: async () => ({ sessions: [shared], problems: [] }) },
      teammatesLive: {
        list: async () => ({ sessions: live, joinable: true, off: null, error: null }),
      },
    },
  });
  const { bridge, state } = background;
  const initialRoute = { kind: "person", id } as const;
  render(
    <App bridge={bridge} initialState={state} initialRoute={initialRoute} features={features} />,
  );
  return background;
}

test("a teammate's page on Local has the sessions that they share through git", async () => {
  const background = openPage("priya");
  const [link = document.body] = await screen.findAllByText("Chart the shoals");
  fireEvent.click(link);
  const opened = "/shared-sessions/priyas-laptop/s";
  await waitFor(() => expect(JSON.stringify(background.tabs)).toContain(opened));
});

test("a teammate's page on Local has what they run right now", async () => {
  openPage("priya", [teammateRow({ sessionId: "s" })]);
  await screen.findByText(/^1 agent running now\. .* Nothing needs a look\.$/);
  expect(screen.queryByText(/No agent is running/)).toBeNull();
});

test("one's own page says that it is", async () => {
  openPage("ada");
  expect(await screen.findByText(/^Member · You ·/)).toBeTruthy();
});
