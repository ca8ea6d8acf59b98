// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { useListKeys } from "./list-keys.ts";
import { useKeptScroller, type Visit, VisitContext } from "./visit.ts";

afterEach(cleanup);

const opened: string[] = [];

function List({ ids }: { ids: string[] }) {
  const { focusedId } = useListKeys(ids, (id, { newTab }) => {
    opened.push(newTab ? `${id} in a new tab` : id);
  });
  return (
    <>
      <div ref={useKeptScroller()} data-testid="scroller" />
      <input />
      <button type="button">Filter</button>
      <div role="menu" />
      <div role="radiogroup" />
      {ids.map((id) => (
        <a key={id} href={`/${id}`} data-focused={id === focusedId ? "" : undefined}>
          {id}
        </a>
      ))}
    </>
  );
}

const focused = () => document.querySelector("[data-focused]")?.textContent;

/** The row that has the focus after these keys, one after the other. */
function press(keys: string, on: Element = document.body) {
  for (const key of keys.split(" ")) fireEvent.keyDown(on, { key });
  return focused();
}

test.each([
  { keys: "j", row: "a" },
  { keys: "k", row: "a" },
  { keys: "j ArrowDown", row: "b" },
  { keys: "j j j j", row: "c" },
  { keys: "j j k k", row: "a" },
  { keys: "j Escape", row: undefined },
])("$keys leads to $row", ({ keys, row }) => {
  render(<List ids={["a", "b", "c"]} />);
  expect(press(keys)).toBe(row);
});

test("who comes back to a list finds it as they left it, and who opens it anew at its start", () => {
  const open = (visit: Visit) => {
    cleanup();
    render(<List ids={["a", "b"]} />, {
      wrapper: ({ children }) => <VisitContext value={visit}>{children}</VisitContext>,
    });
    return screen.getByTestId("scroller");
  };
  const visit: Visit = {};
  const scroller = open(visit);
  press("j j");
  scroller.scrollTop = 120;
  fireEvent.scroll(scroller);
  expect([open({}).scrollTop, focused()]).toEqual([0, undefined]);
  expect([open(visit).scrollTop, focused()]).toEqual([120, "b"]);
});

test("Return opens the focused row, with Command or Control in a new tab", () => {
  opened.length = 0;
  render(<List ids={["a", "b"]} />);
  press("Enter j Enter");
  fireEvent.keyDown(document.body, { key: "Enter", metaKey: true });
  fireEvent.keyDown(document.body, { key: "Enter", ctrlKey: true });
  fireEvent.keyDown(document.body, { key: "Enter", altKey: true });
  expect(opened).toEqual(["a", "a in a new tab", "a in a new tab"]);
});

test("keys that belong to something else leave the list alone", () => {
  opened.length = 0;
  render(<List ids={["a", "b"]} />);
  press("j");
  expect(press("j", screen.getByRole("textbox"))).toBe("a");
  expect(press("ArrowDown", screen.getByRole("menu"))).toBe("a");
  expect(press("ArrowDown", screen.getByRole("radiogroup"))).toBe("a");
  press("Enter", screen.getByRole("button"));
  press("Enter", screen.getByRole("link", { name: "b" }));
  expect(opened).toEqual([]);
  press("Enter", screen.getByRole("link", { name: "a" }));
  expect(opened).toEqual(["a"]);
});

test("a button pressed before does not take the Return that is meant for a row", () => {
  opened.length = 0;
  render(<List ids={["a", "b"]} />);
  screen.getByRole("button").focus();
  press("j", document.activeElement ?? undefined);
  press("Enter", document.activeElement ?? undefined);
  expect(opened).toEqual(["a"]);
});

test("the focus stays on its row, and goes with it for good", () => {
  const { rerender } = render(<List ids={["a", "b"]} />);
  press("j");
  act(() => rerender(<List ids={["b", "a"]} />));
  expect(focused()).toBe("a");
  act(() => rerender(<List ids={["b"]} />));
  act(() => rerender(<List ids={["a", "b"]} />));
  expect(focused()).toBeUndefined();
});
