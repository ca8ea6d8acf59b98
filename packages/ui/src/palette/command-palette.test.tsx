// @vitest-environment jsdom
import type { SearchHit } from "@quillmere/schema/procedures/search.ts";
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test } from "vitest";
import { CommandPalette } from "./command-palette.tsx";
import type { PaletteItem, SearchState } from "./palette-rows.ts";
import type { PaletteKind } from "./search-hits.ts";

afterEach(cleanup);
// The test page lays nothing out.
Element.prototype.scrollIntoView = () => {};

const HITS: SearchHit[] = [
  { type: "session", id: "s1", title: "Move totals", subtitle: "claude-code", score: 5 },
  { type: "issue", id: "i1", title: "Totals drift", ref: "FER-128", score: 9 },
];

function openPalette({ answer, searching = false, error = false }: Partial<SearchState> = {}) {
  return openAnswered(answer, { searching, error }).chosen;
}

/** `find` brings the next answer. */
function openAnswered(answer: SearchState["answer"], search = { searching: false, error: false }) {
  const chosen: string[] = [];
  const item = (label: string, lead: boolean): PaletteItem => ({
    id: label,
    group: "Actions",
    label,
    icon: "new",
    lead,
    run: (newTab) => chosen.push(newTab ? `${label}, aside` : label),
  });
  function Host({ answer }: Pick<SearchState, "answer">) {
    const [query, setQuery] = useState("");
    const [kind, setKind] = useState<PaletteKind>();
    return (
      <CommandPalette
        query={query}
        onQuery={setQuery}
        kind={kind}
        onKind={setKind}
        answer={answer}
        {...search}
        items={[item("Ask", false), ...(query === "to" ? [item("Toggle", true)] : [])]}
        onHit={(hit, newTab) => chosen.push(newTab ? `${hit.id}, aside` : hit.id)}
        onClose={() => chosen.push("closed")}
        assistantKeys="⌘J"
      />
    );
  }
  const { rerender } = render(<Host answer={answer} />);
  const find = (query: string, hits: SearchHit[]) => rerender(<Host answer={{ query, hits }} />);
  return { chosen, find };
}

const field = () => screen.getByRole("combobox");
const type = (value: string) => fireEvent.change(field(), { target: { value } });
const press = (key: string, init: KeyboardEventInit = {}) =>
  fireEvent.keyDown(field(), { key, ...init });
const rows = () =>
  screen
    .getAllByRole("option")
    .map((row) => `${row.textContent}${row.ariaSelected === "true" ? " <" : ""}`);

test("what answers the words best stands first, and the keys walk through all", () => {
  const chosen = openPalette({ answer: { query: "to", hits: HITS } });
  expect(document.activeElement).toBe(field());
  expect(rows()).toEqual(["Ask <"]);
  type("to");
  expect(rows()).toEqual(["Toggle <", "FER-128Totals drift", "Move totalsClaude Code", "Ask"]);
  press("ArrowDown");
  press("Enter");
  press("ArrowUp");
  press("ArrowUp");
  press("Enter", { ctrlKey: true });
  press("ArrowDown");
  press("Enter");
  expect(chosen).toEqual(["i1", "Ask, aside", "Toggle"]);
});

test("Enter opens what is found for the words that stand there, not for earlier ones", () => {
  const [ofMove, ofDrift] = [HITS.slice(0, 1), HITS.slice(1)];
  const { chosen, find } = openAnswered({ query: "move", hits: ofMove });
  type("drift");
  press("Enter");
  expect(chosen).toEqual([]);
  find("drift", ofDrift);
  expect(chosen).toEqual(["i1"]);
  type("dri");
  press("Enter", { ctrlKey: true });
  type("mov");
  find("mov", ofMove);
  expect(chosen).toEqual(["i1"]);
});

test("Tab narrows to a kind, Backspace in the empty field ends that", () => {
  openPalette({ answer: { query: "to", hits: HITS } });
  type("tot");
  press("Tab");
  press("Tab");
  expect(rows()).toEqual(["Move totalsClaude Code <", "Ask"]);
  press("Backspace");
  expect(rows()).toHaveLength(2);
  type("");
  press("Backspace");
  type("tot");
  expect(rows()).toHaveLength(3);
});

test("keys of an input method are its own", () => {
  const chosen = openPalette();
  press("Enter", { isComposing: true });
  press("Escape", { isComposing: true });
  expect(chosen).toEqual([]);
  press("Escape");
  expect(chosen).toEqual(["closed"]);
});

test.each<[Partial<SearchState>, string]>([
  [{ searching: true }, "Searching"],
  [{ error: true }, "Search is not answering. Try again in a moment."],
  [{ answer: { query: "zebra", hits: [] } }, "No matches for “zebra”. Ask Wendrel instead (⌘J)."],
])("with %j it says %j", (search, words) => {
  openPalette(search);
  type(" zebras ");
  expect(screen.getByText(words)).toBeTruthy();
});
