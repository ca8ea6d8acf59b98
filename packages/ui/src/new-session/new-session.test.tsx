// @vitest-environment jsdom
import type { RuntimeRow } from "@quillmere/schema/procedures/runtimes.ts";
import type { DispatchDraft } from "@quillmere/schema/procedures/sessions.ts";
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { type NewSessionInitial, startingChoices } from "./choices.ts";
import { NewSessionScreen } from "./new-session-screen.tsx";
import { dispatchDraft, type NewSessionFacts, newSessionView } from "./new-session-view.ts";

afterEach(cleanup);

const NOW = Date.parse("2026-05-04T12:00:00Z");
const machine = (name: string, more: Partial<RuntimeRow> = {}): RuntimeRow => ({
  runtimeId: `rt_${name}`,
  name,
  accepting: true,
  lastSeenAt: new Date(NOW).toISOString(),
  repositories: ["sam/harbor"],
  harnesses: [],
  ...more,
});
const facts: NewSessionFacts = {
  mode: "hosted",
  cloud: true,
  cloudHarnesses: ["claude-code"],
  claudeOnPlatformKey: false,
  runtimes: [machine("Desk"), machine("Attic", { accepting: false })],
  repositories: ["sam/tides"],
  issues: [{ entityId: "issue-7", ref: "HAR-7", title: "Tides are late" }],
  now: NOW,
};
const DESK = "rt_Desk";

test.each<[string | undefined, NewSessionInitial]>([
  ["Write what the agent should do", { prompt: " ", target: DESK }],
  ["Attic is paused", { target: "rt_Attic" }],
  ["sam/tides is not checked out on Desk", { target: DESK, repository: "sam/tides" }],
  ["Pick a repository", { target: DESK }],
  ["Pick a repository", { target: DESK, repository: "sam/unheard-of" }],
  [undefined, { target: DESK, repository: "SAM/harbor" }],
  [undefined, { target: DESK, issueEntityId: "issue-7" }],
  [undefined, { target: "cloud" }],
])("%s stands in the way of %j", (blocked, initial) => {
  const choices = startingChoices({ prompt: "Fix it", ...initial });
  expect(newSessionView(facts, choices).blocked).toBe(blocked);
});

test("the cloud gets no mode and no level, and an empty folder only when it was asked for", () => {
  const choices = {
    ...startingChoices({ prompt: "Fix it", target: "cloud" }),
    repository: "none" as const,
    model: "claude-opus-5-5",
    effort: "high",
  };
  const draft = dispatchDraft(newSessionView(facts, choices), choices, { message: "Go", key: "k" });
  expect(draft).toEqual({
    prompt: "Go",
    harness: "claude-code",
    target: { kind: "cloud" },
    noRepository: true,
    model: "claude-opus-5-5",
    idempotencyKey: "k",
  });
  expect(newSessionView({ ...facts, mode: "local" }, choices).target?.name).toBe("Desk");
});

test("a refused start keeps its files, and without one of them it is another attempt", async () => {
  const sent: DispatchDraft[] = [];
  const onStart = async (draft: DispatchDraft) => {
    sent.push(draft);
    return { ok: false as const, code: "TOO_MANY_REQUESTS" };
  };
  render(
    <NewSessionScreen
      facts={facts}
      onStart={onStart}
      keyboard="linux"
      listsLoading={false}
      initial={{ prompt: "Read this", repository: "sam/harbor", target: DESK }}
      attach={{ backend: "hosted", store: async ({ name }) => ({ location: `/files/${name}` }) }}
      draftFor={async () => null}
      onTyped={() => {}}
      onOpenExternal={() => {}}
      onOpenSettings={() => {}}
    />,
  );
  const start = async () => {
    const before = sent.length;
    fireEvent.click(await screen.findByRole("button", { name: "Start" }));
    await vi.waitFor(() => expect(sent).toHaveLength(before + 1));
    expect((await screen.findByRole("alert")).textContent).toMatch(/^Too many sessions/);
  };
  const file = new File(["late"], "notes.txt", { type: "text/plain" });
  const box = screen.getByRole("textbox", { name: "Prompt" });
  const dataTransfer = { files: [file], items: [], types: ["Files"] };
  fireEvent.drop(box, { dataTransfer });
  await vi.waitFor(() => expect(screen.queryByRole("status", { name: "Attaching" })).toBeNull());
  await start();
  await start();
  fireEvent.click(screen.getByRole("button", { name: "Remove notes.txt" }));
  await start();
  expect(sent[0]?.prompt).toContain("/files/notes.txt");
  expect(sent[1]).toEqual(sent[0]);
  expect(sent[2]?.prompt).toBe("Read this");
  expect(sent[2]?.idempotencyKey).not.toBe(sent[0]?.idempotencyKey);
});
