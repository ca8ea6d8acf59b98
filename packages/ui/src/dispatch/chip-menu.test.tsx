// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { ChipMenu } from "./chip-menu.tsx";

Element.prototype.scrollIntoView = () => undefined;
afterEach(cleanup);

const ITEMS = [
  { key: "ledger", label: "ledger" },
  { key: "jobs", label: <b>jobs</b>, text: "jobs" },
  { key: "old", label: "old", disabled: true },
];

const opened = vi.fn();

function open(options: { selected?: string; searchable?: boolean } = {}) {
  const onSelect = vi.fn();
  const chooser = { value: "ledger", items: ITEMS, onSelect, ...options };
  render(
    // biome-ignore lint/a11y/noStaticElementInteractions: stands for a dialog around the chooser
    <div onKeyDown={opened}>
      <ChipMenu label="Repository" {...chooser} />
      <ChipMenu label="Model" {...chooser} />
    </div>,
  );
  fireEvent.click(screen.getByRole("button", { name: "Repository: ledger" }));
  return onSelect;
}

/** The rows, with the active one in brackets. */
function rows(): string {
  const active = document.activeElement?.getAttribute("aria-activedescendant");
  return screen
    .queryAllByRole("option")
    .map((row) => (row.id === active ? `[${row.textContent}]` : row.textContent))
    .join(" ");
}

const press = (...keys: string[]) => {
  for (const key of keys) fireEvent.keyDown(document.activeElement ?? document.body, { key });
};

test.each([
  { keys: [], shows: "[ledger] jobs old" },
  { selected: "jobs", keys: [], shows: "ledger [jobs] old" },
  { keys: ["ArrowUp"], shows: "[ledger] jobs old" },
  { keys: ["j", "ArrowDown", "ArrowDown"], shows: "ledger jobs [old]" },
  { keys: ["j", "j", "Enter"], shows: "ledger jobs [old]" }, // it cannot be chosen
  { keys: ["j", " "], shows: "", picked: "jobs" },
  { selected: "jobs", keys: ["Enter"], shows: "", picked: "jobs" },
  { searchable: true, keys: ["j", " "], shows: "[ledger] jobs old" }, // they are typed
  { keys: ["Escape"], shows: "" },
])("$keys in the list of $selected", ({ keys, shows, picked, ...options }) => {
  const onSelect = open(options);
  press(...keys);
  expect(rows()).toBe(shows);
  expect(onSelect.mock.calls.flat()).toEqual(picked ? [picked] : []);
  if (!shows) expect(document.activeElement?.textContent).toBe("ledger");
});

test("Escape closes the chooser alone", () => {
  open();
  opened.mockClear();
  press("Escape");
  expect(opened).not.toHaveBeenCalled();
});

test("a search looks at the words of a row and says when nothing matches", () => {
  open({ searchable: true });
  const field = screen.getByLabelText("Search repository");
  fireEvent.change(field, { target: { value: " JO" } });
  expect(rows()).toBe("[jobs]");
  fireEvent.change(field, { target: { value: "x" } });
  expect(screen.getByText("Nothing matches")).toBeTruthy();
});

test("another chooser, or a press elsewhere, closes the one that is open", () => {
  open();
  fireEvent.click(screen.getByRole("button", { name: "Model: ledger" }));
  expect(screen.getAllByRole("listbox").map((list) => list.ariaLabel)).toEqual(["Model"]);
  fireEvent.pointerDown(document.body);
  expect(screen.queryByRole("listbox")).toBeNull();
});
