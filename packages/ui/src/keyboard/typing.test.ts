// @vitest-environment jsdom
import { beforeEach, expect, test } from "vitest";
import {
  escapeLeavesField,
  isEnter,
  isTextField,
  isTypingTarget,
  writesCharacter,
} from "./typing.ts";

beforeEach(() => {
  document.body.innerHTML = "";
});

function element(html: string): HTMLElement {
  document.body.innerHTML = html;
  const first = document.body.firstElementChild;
  if (!(first instanceof HTMLElement)) throw new Error(`No element: ${html}`);
  return first;
}

test.each([
  { html: "<input>", text: true, keys: true },
  { html: "<input type=search>", text: true, keys: true },
  { html: "<input type=checkbox>", text: false, keys: true },
  { html: "<textarea></textarea>", text: true, keys: true },
  { html: "<select></select>", text: false, keys: true },
  { html: "<div contenteditable=true></div>", text: true, keys: true },
  { html: "<button></button>", text: false, keys: false },
])("$html takes text: $text, takes keys: $keys", ({ html, text, keys }) => {
  expect([isTextField(element(html)), isTypingTarget(element(html))]).toEqual([text, keys]);
});

test("the open choices of a select box have the keys", () => {
  const [choice] = element("<select><option>Ada</option></select>").children;
  expect(isTypingTarget(choice)).toBe(true);
});

test("Escape leaves a field and keeps its text", () => {
  const field = element("<input value=half>");
  field.focus();
  const press = new KeyboardEvent("keydown", { key: "Escape", cancelable: true });
  expect([escapeLeavesField(press), press.defaultPrevented]).toEqual([true, true]);
  expect([document.activeElement, field.getAttribute("value")]).toEqual([document.body, "half"]);
});

test("the dialog around a field has the keys once the field is left", () => {
  const dialog = element("<div aria-modal=true tabindex=-1><input></div>");
  const field = dialog.querySelector("input");
  field?.focus();
  escapeLeavesField(new KeyboardEvent("keydown", { key: "Escape" }));
  expect(document.activeElement).toBe(dialog);
});

test.each([
  ["a composition takes it", { key: "Escape", isComposing: true }],
  ["it is another key", { key: "x" }],
])("a field keeps the focus when %s", (_, init) => {
  const field = element("<input>");
  field.focus();
  expect(escapeLeavesField(new KeyboardEvent("keydown", init))).toBe(false);
  expect(document.activeElement).toBe(field);
});

test("Enter that ends a composition is no Enter", () => {
  const enter = (init: KeyboardEventInit) => isEnter(new KeyboardEvent("keydown", init));
  expect(enter({ key: "Enter" })).toBe(true);
  expect(enter({ key: "Enter", isComposing: true })).toBe(false);
  expect(enter({ key: "Enter", keyCode: 229 })).toBe(false);
});

test.each([
  { platform: "mac", field: true, init: { altKey: true }, writes: true },
  { platform: "mac", field: true, init: { altKey: true, shiftKey: true }, writes: true },
  { platform: "mac", field: true, init: { altKey: true, metaKey: true }, writes: false },
  { platform: "mac", field: false, init: { altKey: true }, writes: false },
  { platform: "linux", field: true, init: { altKey: true }, writes: false },
] as const)("Option types on $platform in a field ($field) with $init: $writes", (row) => {
  const focused = element(row.field ? "<input>" : "<button></button>");
  focused.focus();
  const press = new KeyboardEvent("keydown", { key: "[", ...row.init });
  expect(writesCharacter(press, row.platform)).toBe(row.writes);
});
