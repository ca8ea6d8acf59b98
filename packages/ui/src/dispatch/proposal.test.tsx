// @vitest-environment jsdom
import type { WendrelDispatch } from "@quillmere/schema/assistant.ts";
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test } from "vitest";
import { DispatchSelector } from "./dispatch-selector.tsx";
import {
  type DispatchChoices,
  type DispatchOptions,
  dispatchCardView,
  dispatchEdits,
  initialChoices,
  recordedBlock,
} from "./proposal.ts";

Element.prototype.scrollIntoView = () => undefined;
afterEach(cleanup);

const NOW = Date.parse("2026-05-04T12:00:00Z");
const DESK = "rt_desk123456";
const PROMPT = "Fix the tides";

const proposal: WendrelDispatch = {
  target: { kind: "runtime", runtimeId: DESK },
  placementReason: "It has the checkout.",
  repository: "sam/harbor",
  noRepository: false,
  harness: "claude-code",
  model: "claude-opus-5-5",
  effort: "high",
  planFirst: true,
  permissionMode: "plan",
  problems: [],
};
const options: DispatchOptions = {
  runtimes: [
    {
      runtimeId: DESK,
      name: "Desk",
      accepting: true,
      lastSeenAt: new Date(NOW).toISOString(),
      repositories: ["sam/harbor"],
      harnesses: [{ id: "codex", installed: false, signedIn: null }],
    },
  ],
  cloudHarnesses: ["claude-code"],
  repositories: ["sam/tides"],
  now: NOW,
};

const paused = options.runtimes.map((desk) => ({ ...desk, accepting: false }));

test.each<[string | undefined, Partial<DispatchChoices>, Partial<DispatchOptions>?]>([
  [undefined, {}],
  ["Pick where this runs.", { targetKey: null }],
  ["Desk is paused.", {}, { runtimes: paused }],
  [
    "Gemini CLI cannot run in the cloud here. Pick another agent.",
    { targetKey: "cloud", harness: "gemini" },
  ],
  ["Not installed on Desk.", { harness: "codex" }],
  ["Claude Code does not offer that model here. Pick another.", { model: "luna" }],
  ["sam/tides is not checked out on Desk.", { repository: "sam/tides" }],
  [
    "sam/harbor is not connected to this workspace, so the cloud cannot clone it.",
    { targetKey: "cloud" },
  ],
  ["Pick a repository.", { repository: null, noRepository: true }],
  [undefined, { targetKey: "cloud", repository: null, noRepository: true }],
  ["Write what the agent should do.", { prompt: " " }],
])("%s blocks a run with %j", (blocked, changes, more) => {
  const choices = { ...initialChoices(proposal, PROMPT), ...changes };
  expect(dispatchCardView(choices, { ...options, ...more }, proposal).blocked).toBe(blocked);
});

test("without live facts the proposal itself says what it lacks", () => {
  const problems = [{ field: "repository" as const, text: "Which one?" }];
  expect(recordedBlock({ ...proposal, target: null, problems })).toBe("Which one?");
  expect(recordedBlock({ ...proposal, target: null })).toBe("Pick where this runs.");
  expect(recordedBlock(proposal)).toBeUndefined();
});

test("another place and agent drop what belonged to the old ones, and only changes are sent", () => {
  let choices = initialChoices(proposal, PROMPT);
  function Card() {
    const [held, setHeld] = useState(choices);
    choices = held;
    return (
      <DispatchSelector dispatch={proposal} choices={held} options={options} onChange={setHeld} />
    );
  }
  render(<Card />);
  const pick = (chooser: RegExp, choice: RegExp) => {
    fireEvent.click(screen.getByRole("button", { name: chooser }));
    fireEvent.click(screen.getByRole("option", { name: choice }));
  };
  expect(dispatchEdits(proposal, PROMPT, choices)).toBeUndefined();
  expect(screen.getByText("It has the checkout.")).toBeTruthy();

  pick(/^Runs on/, /Cloud/);
  expect(screen.queryByText("It has the checkout.")).toBeNull();
  expect(screen.queryByRole("button", { name: /^Permission mode/ })).toBeNull();
  pick(/^Repository/, /No repository/);
  expect(dispatchEdits(proposal, PROMPT, choices)).toEqual({
    target: { kind: "cloud" },
    repository: null,
    noRepository: true,
    effort: null,
    permissionMode: null,
  });

  pick(/^Runs on/, /Desk/);
  pick(/^Agent/, /Cursor/);
  expect(dispatchEdits(proposal, PROMPT, choices)).toEqual({
    repository: null,
    harness: "cursor",
    model: null,
    effort: null,
    permissionMode: null,
  });
});

test("the mode that skips every check is chosen by its warning alone", () => {
  const choices = initialChoices(proposal, PROMPT);
  const changes: (string | null)[] = [];
  const onChange = ({ permissionMode }: DispatchChoices) => changes.push(permissionMode);
  render(
    <DispatchSelector
      dispatch={proposal}
      choices={choices}
      options={options}
      onChange={onChange}
    />,
  );
  fireEvent.click(screen.getByRole("button", { name: /^Permission mode/ }));
  fireEvent.click(screen.getByRole("option", { name: /^Skip permissions/ }));
  expect(changes).toEqual([]);
  expect(screen.getByRole("alert").textContent).toContain("removes the agent's own safety checks");
  fireEvent.click(screen.getByRole("button", { name: "Use Skip permissions" }));
  expect(changes).toEqual(["bypassPermissions"]);
});
