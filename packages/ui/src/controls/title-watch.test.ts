// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { watchTitles } from "./title-watch.ts";

let shown: string | undefined;
let stop: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = `<button title="Back">x</button><p title="Name">y</p><i>z</i>`;
  stop = watchTitles((title) => {
    shown = title?.text;
  });
});
afterEach(() => {
  stop();
  vi.useRealTimers();
});

function element(selector: string): Element {
  const found = document.querySelector(selector);
  if (!found) throw new Error(`No ${selector}`);
  return found;
}

function rest(selector: string, ms: number) {
  element(selector).dispatchEvent(new Event("pointerover", { bubbles: true }));
  vi.advanceTimersByTime(ms);
}

test("a title shows after a moment's rest, the next one at once", () => {
  rest("button", 400);
  expect(shown).toBeUndefined();
  rest("button", 200);
  expect(shown).toBe("Back");
  rest("p", 10);
  expect(shown).toBe("Name");
  rest("i", 10);
  expect(shown).toBeUndefined();
});

test("the browser has no title to draw meanwhile, only to read out, and gets it back", () => {
  rest("button", 0);
  expect(element("button").getAttribute("title")).toBe("");
  expect(element("button").getAttribute("aria-description")).toBe("Back");
  rest("i", 0);
  expect(element("button").getAttribute("title")).toBe("Back");
});

test("what has a description of its own, or the title as its name, is not described by the title", () => {
  element("button").setAttribute("aria-description", "Alt+Left");
  element("p").setAttribute("aria-label", "Name");
  rest("button", 0);
  expect(element("button").getAttribute("aria-description")).toBe("Alt+Left");
  rest("p", 0);
  expect(element("p").getAttribute("aria-description")).toBe("");
  rest("i", 0);
  expect(element("button").getAttribute("aria-description")).toBe("Alt+Left");
  expect(element("p").hasAttribute("aria-description")).toBe(false);
});

test("a title that changes under the pointer changes on screen; one taken away stays away", async () => {
  rest("button", 600);
  element("button").setAttribute("title", "Copied");
  await vi.waitFor(() => expect(shown).toBe("Copied"));
  element("button").removeAttribute("title");
  await vi.waitFor(() => expect(shown).toBeUndefined());
  rest("i", 0);
  expect(element("button").hasAttribute("title")).toBe(false);
});

test("a press hides it until the pointer comes back", () => {
  rest("button", 600);
  element("button").dispatchEvent(new Event("pointerdown", { bubbles: true }));
  rest("button", 600);
  expect(shown).toBeUndefined();
});
