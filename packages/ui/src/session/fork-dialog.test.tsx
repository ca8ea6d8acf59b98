// @vitest-environment jsdom
import { FORK_INTO_AGENTS } from "@quillmere/session-runtime/fork-agent.ts";
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { ForkDialog, type ForkDialogProps } from "./fork-dialog.tsx";

afterEach(cleanup);

function Page(props: Partial<ForkDialogProps>) {
  const [open, setOpen] = useState(true);
  const fork = async () => {};
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        Open
      </button>
      <ForkDialog captured open={open} onOpenChange={setOpen} fork={fork} {...props} />
    </>
  );
}

const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));

test("a fork goes on in the agent that was picked, from the message it was asked at", async () => {
  const fork = vi.fn(async () => {});
  render(<Page atEventId="e" agents={FORK_INTO_AGENTS} fork={fork} />);
  expect(screen.getByText(/up to the chosen point replayed in/)).toBeTruthy();
  fireEvent.change(screen.getByLabelText("Continue in"), { target: { value: "codex" } });
  press("Fork into Codex");
  expect(fork).toHaveBeenCalledExactlyOnceWith("e", "codex");
  await expect.poll(() => screen.queryByRole("dialog")).toBeNull();
  press("Open");
  expect(screen.getByRole("button", { name: "Fork into Codex" })).toBeTruthy();
});

test.each([
  { agent: "claude-code", tools: "Claude Code’s system prompt and tools. Good" },
  { agent: "chatgpt", tools: "Quillmere’s system prompt and tools, not the original tool's. Good" },
])("a fork of $agent says whose tools it goes on with", ({ agent, tools }) => {
  render(<Page agent={agent} />);
  expect(screen.getByRole("dialog").textContent).toContain(tools);
});

test("a refused fork keeps the dialog with the reason, which is gone when it opens again", async () => {
  const fork = vi.fn(async () => Promise.reject(new Error("Codex is not installed.")));
  render(<Page fork={fork} />);
  press("Fork");
  expect((await screen.findByRole("alert")).textContent).toBe("Codex is not installed.");
  press("Cancel");
  press("Open");
  expect(screen.queryByRole("alert")).toBeNull();
});

test("a dialog whose fork is on its way can't be closed", () => {
  render(<Page fork={() => new Promise(() => {})} />);
  press("Fork");
  press("Cancel");
  fireEvent.keyDown(screen.getByRole("dialog"), { key: "Escape" });
  expect(screen.getByRole("dialog", { name: "Fork this session" })).toBeTruthy();
});
