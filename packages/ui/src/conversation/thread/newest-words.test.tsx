// @vitest-environment jsdom
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import type { ConversationItem } from "../fold/item.ts";
import { NewestWords } from "./newest-words.tsx";

afterEach(cleanup);

const answer = (id: string, text: string): ConversationItem => ({
  kind: "message",
  id,
  at: "t",
  role: "assistant",
  actorPrincipalId: null,
  text,
  mentions: [],
});
const permission = (state: "open" | "answered"): ConversationItem => ({
  kind: "permission",
  id: "p",
  at: "t",
  requestId: "p",
  tool: "Bash",
  detail: "git push",
  patterns: [],
  options: [],
  state,
});

const question: ConversationItem = {
  kind: "question",
  id: "q",
  at: "t",
  mode: "ask",
  questions: [{ question: "Does **this** stay?\n```ts\nfoo()\n```", options: [] }],
  state: "open",
};

test("answers and asks are spoken as they come, and not what stood there before", () => {
  const old = answer("1", "Read the file.");
  const { rerender } = render(<NewestWords items={[old]} />);
  const spoken = (...items: ConversationItem[]) => {
    rerender(<NewestWords items={[old, ...items]} />);
    return screen.getByRole("status").textContent;
  };
  expect(spoken()).toBe("");
  expect(spoken(answer("2", "It is\n`fixed`."))).toBe("It is fixed.");
  expect(spoken(question)).toBe("Does this stay? foo()");
  expect(spoken(answer("2", "It is\nfixed."), permission("open"))).toBe("Allow Bash? git push");
  expect(spoken(answer("2", "It is\nfixed."), permission("answered"))).toBe("");
});
