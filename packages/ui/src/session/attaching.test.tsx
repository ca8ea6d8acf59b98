// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { AttachToIssue } from "./attach-to-issue.tsx";
import { matchIssues } from "./match-issues.ts";
import { SessionDocs, type SessionDocsClient } from "./session-docs.tsx";

afterEach(cleanup);

const targets = [
  { entityId: "a", ref: "FER-1", title: "Créer les totaux" },
  { entityId: "b", ref: "FER-12", title: "Mend the export" },
];

test.each([
  ["", "FER-1 FER-12"],
  ["creer fer", "FER-1"],
  ["export 12", "FER-12"],
  ["export 1x", ""],
])("%j finds %j", (query, refs) => {
  expect(
    matchIssues(targets, query)
      .map(({ ref }) => ref)
      .join(" "),
  ).toBe(refs);
});

test("an issue is picked by keys; a refusal stands beside the button", async () => {
  const onAttach = vi.fn(async () => Promise.reject(new Error("")));
  render(<AttachToIssue targets={targets} onAttach={onAttach} />);
  fireEvent.click(screen.getByRole("button", { name: "Add to issue" }));
  const field = screen.getByRole("combobox", { name: "Search issues" });
  fireEvent.keyDown(field, { key: "ArrowDown" });
  fireEvent.keyDown(field, { key: "Enter" });
  expect(onAttach).toHaveBeenCalledExactlyOnceWith("b");
  expect((await screen.findByRole("alert")).textContent).toBe("Could not add it to the issue.");
});

const guide = { docEntityId: "g", title: "Guide", mode: "always" } as const;

async function openDocs(client: Partial<SessionDocsClient>, newestMessage?: string) {
  const whole: SessionDocsClient = {
    list: async () => [],
    attach: async () => ({ ok: true, data: { docs: [guide], delivery: "now" } }),
    detach: async () => ({ ok: true, data: [] }),
    allDocs: async () => [{ entityId: "g", title: "Guide" }],
    ...client,
  };
  const panel = (newest?: string) => (
    <SessionDocs client={whole} isWaiting={newest !== undefined} newestMessage={newest} />
  );
  const { rerender } = await act(async () => render(panel(newestMessage)));
  const press = async (name: string) => {
    await act(async () => void fireEvent.click(screen.getByRole("button", { name })));
  };
  return { press, hear: (newest: string) => rerender(panel(newest)) };
}

test("a doc is attached, and the panel says when the agent has it", async () => {
  const { press } = await openDocs({});
  await press("Attach");
  await press("Guide");
  await press("Attach");
  expect(screen.getByRole("status").textContent).toBe("The agent was sent Guide.");
  await press("Detach Guide");
  expect(screen.queryByRole("link", { name: "Guide" })).toBeNull();
});

test("an agent that waits gets a doc with the next message, and the panel says so until then", async () => {
  const { press, hear } = await openDocs({}, "1");
  await press("Attach");
  await press("Guide");
  await press("Attach");
  expect(screen.getByRole("status").textContent).toBe(
    "Guide goes to the agent with the next message.",
  );
  hear("2");
  expect(screen.queryByRole("status")).toBeNull();
});

test("a refused doc stays chosen, and an unreachable backend is told in a sentence", async () => {
  const attach = vi
    .fn<SessionDocsClient["attach"]>()
    .mockResolvedValueOnce({ ok: false, error: "That doc is archived." })
    .mockRejectedValueOnce(new Error("fetch failed"));
  const { press } = await openDocs({ attach });
  await press("Attach");
  await press("Guide");
  await press("Attach");
  expect(screen.getByRole("alert").textContent).toBe("That doc is archived.");
  await press("Attach");
  expect(screen.getByRole("alert").textContent).toBe(
    "Quillmere could not be reached. Try again in a moment.",
  );
});
