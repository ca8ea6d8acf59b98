// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { DocTitle } from "./doc-title.tsx";

afterEach(() => {
  cleanup();
  localStorage.clear();
});

const field = () => screen.getByRole<HTMLInputElement>("textbox", { name: "Title" });

function open(title: string, isTaken = true) {
  const onSave = vi.fn(async () => isTaken);
  const fixed = { draftKey: "tides", isReadOnly: false, isNew: false, onEnter: vi.fn(), onSave };
  render(<DocTitle title={title} {...fixed} />);
  return onSave;
}

function typeAndCrash(title: string) {
  open("Untitled");
  act(() => field().focus());
  fireEvent.change(field(), { target: { value: title } });
  // Nobody has left the field.
  fireEvent(window, new Event("pagehide"));
  cleanup();
}

test("a title that was typed when its window went is saved once the doc is open again", async () => {
  typeAndCrash("High tides");
  const onSave = open("Untitled");
  await act(async () => {});
  expect(onSave).toHaveBeenCalledExactlyOnceWith("High tides");
  cleanup();
  expect(open("Untitled")).not.toHaveBeenCalled();
});

test("it takes back no title that somebody else has given meanwhile", () => {
  typeAndCrash("High tides");
  expect(open("Tide tables")).not.toHaveBeenCalled();
  expect(field().value).toBe("Tide tables");
});

test("a title that did not get through is there again when its field is", async () => {
  const onSave = open("Untitled", false);
  act(() => field().focus());
  fireEvent.change(field(), { target: { value: "High tides" } });
  await act(async () => field().blur());
  expect(onSave).toHaveBeenCalledOnce();
  expect(field().value).toBe("Untitled");
  act(() => field().focus());
  expect(field().value).toBe("High tides");
});
