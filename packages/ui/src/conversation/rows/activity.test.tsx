// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { ConversationInput } from "../fold/input.ts";
import type { ActivityStep, PermissionItem } from "../fold/item.ts";
import { reduceConversation } from "../fold/reducer.ts";
import { emptyConversation } from "../fold/state.ts";
import { agentSays, call, personSays, result, runEvent } from "../fold/test-inputs.ts";
import { type ConversationStatus, viewOf } from "../fold/view.ts";
import { conversationRows } from "../thread/thread-model.ts";
import { ConversationActionsContext, EditAnchorsContext } from "./actions.ts";
import { ActivityGroup, ActivityLine } from "./activity-group.tsx";
import { CommandOutput } from "./command-output.tsx";
import { ToolChip } from "./tool-chip.tsx";

afterEach(cleanup);

function stepsOf(...blocks: Parameters<typeof agentSays>[2][]): readonly ActivityStep[] {
  const [item] = reduceConversation(emptyConversation(), [agentSays(1, "", ...blocks)]).items;
  return item?.kind === "activity" ? item.steps : [];
}

const edit = call("e", "Edit", { file_path: "a.ts", old_string: "1", new_string: "2" });
const button = (name: RegExp | string) => screen.getByRole("button", { name });

test("work under way shows its last step; once over, a sentence that opens, and each edit", () => {
  const steps = stepsOf(call("r"), result("r"), edit, result("e"), call("s", "Bash"));
  const { rerender } = render(<ActivityGroup steps={steps} live />);
  expect(screen.getByRole("status").textContent).toBe("Ran a command");
  expect(button(/Edited a\.ts/)).toBeTruthy();
  rerender(<ActivityGroup steps={steps} live={false} />);
  fireEvent.click(button("Read 1 file and ran 1 command"));
  expect(screen.getAllByRole("listitem")).toHaveLength(2);
});

test("an edit has the lines of the real file where its screen knows them", () => {
  const lines = ["-1", "+2"];
  const patch = [{ oldStart: 40, oldLines: 1, newStart: 40, newLines: 1, lines }];
  const anchored = { path: "a.ts", kind: "modified", fidelity: "full" } as const;
  const [step] = stepsOf(edit, result("e"));
  const anchors = new Map([["e", { ...anchored, patch, toolUseId: "e", toolName: "Edit" }]]);
  render(
    <EditAnchorsContext value={anchors}>
      <ActivityGroup steps={step ? [step] : []} live={false} />
    </EditAnchorsContext>,
  );
  expect(screen.getAllByRole("row")[0]?.textContent).toContain("40");
});

test("a command that nobody has allowed yet has not run, whatever people write meanwhile", () => {
  const commands = [call("a", "Bash"), call("b", "Bash")];
  const asksFor = (place: number, requestId: string) =>
    runEvent(place, "permission_requested", { requestId, tool: "Bash", options: [] });
  const answer = { requestId: "a", optionId: "yes" };
  const waiting = [agentSays(1, "", ...commands), asksFor(2, "a"), asksFor(3, "b")];
  const line = (...later: ConversationInput[]) => {
    const state = reduceConversation(emptyConversation(), [
      ...waiting,
      personSays(4, "?"),
      ...later,
    ]);
    const [item] = viewOf(state, true).items;
    cleanup();
    render(<ActivityGroup steps={item?.kind === "activity" ? item.steps : []} live />);
    return document.body.textContent;
  };
  expect(line()).toBe("");
  const allowed = runEvent(5, "permission_resolved", answer);
  expect(line(allowed)).toBe("Ran a command");
  expect(screen.getByRole("status")).toBeTruthy();
  expect(line(allowed, agentSays(6, "", result("a")))).toBe("Ran 1 command");
});

test("a command that waits for a yes in its agent's own terminal is named, and does not seem to run", () => {
  const asked = agentSays(1, "", call("a", "Bash", { description: "Empty the harbour" }));
  const view = viewOf(reduceConversation(emptyConversation(), [asked]), true);
  const line = (status: ConversationStatus) => {
    const [row] = conversationRows({
      view: { ...view, status },
      isWorking: status === "working",
    });
    cleanup();
    if (row?.kind === "activity") render(<ActivityLine steps={row.item.steps} live={row.isLive} />);
    return [document.body.textContent, document.querySelectorAll("[class*=dots]").length];
  };
  expect(line("working")).toEqual(["Empty the harbour", 1]);
  expect(line("needs_input")).toEqual(["Empty the harbour", 0]);
  expect(line("idle")).toEqual(["Ran 1 command", 0]);
});

test("a command behind one that waits for a yes does not seem to run", () => {
  const ask = { requestId: "a", tool: "Bash", options: [] };
  const inputs = [
    agentSays(1, "", call("a", "Bash"), call("b", "Bash")),
    runEvent(2, "permission_requested", ask),
    // Agents write on while they ask.
    agentSays(3, "", call("c", "Bash")),
  ];
  const lines = (...later: ConversationInput[]) => {
    const state = reduceConversation(emptyConversation(), [...inputs, ...later]);
    return viewOf(state, true).items.flatMap((item) => {
      if (item.kind !== "activity") return [];
      cleanup();
      return render(<ActivityLine steps={item.steps} live />).container.textContent;
    });
  };
  expect(lines()).toEqual(["", ""]);
  const allowed = runEvent(4, "permission_resolved", { requestId: "a", optionId: "yes" });
  expect(lines(allowed)).toEqual(["Ran a command", "Ran a command"]);
});

test("a command whose result never came does not seem to run for ever", () => {
  const steps = stepsOf(call("s", "Bash")).map((step) => ({ ...step, unrecorded: true }));
  render(<ActivityGroup steps={steps} live={false} />);
  fireEvent.click(button("Ran 1 command"));
  fireEvent.click(button("Ran a command"));
  expect(screen.getByText("Output not recorded")).toBeTruthy();
});

test.each([
  [12, null],
  [13, "Show 1 earlier line"],
  [20, "Show 8 earlier lines"],
])("of %i printed lines the last 12 show", (count, earlier) => {
  const output = Array.from({ length: count }, (_, line) => `line ${line}`).join("\n");
  render(<CommandOutput output={`${output}\n\n`} />);
  expect(screen.queryByRole("button")?.textContent ?? null).toBe(earlier);
  if (earlier) fireEvent.click(button(earlier));
  expect(document.querySelector("pre")?.textContent).toBe(output);
});

test("a question among single events is answered through its request", () => {
  const input = { questions: [{ question: "Which?", options: ["JSON"] }] };
  const request: PermissionItem = {
    kind: "permission",
    id: "p",
    at: "t",
    requestId: "q",
    tool: "AskUserQuestion",
    patterns: [],
    options: [],
    state: "open",
  };
  const answerPermission = vi.fn(async () => {});
  const actions = { live: true, permissions: new Map([["q", request]]), answerPermission };
  render(
    <ConversationActionsContext value={actions}>
      <ToolChip call={{ kind: "tool", toolUseId: "q", name: "AskUserQuestion", input }} />
    </ConversationActionsContext>,
  );
  fireEvent.click(button("JSON"));
  expect(answerPermission).toHaveBeenCalledExactlyOnceWith("q", "answer", { "Which?": "JSON" });
});
