// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { IssueDescription } from "../issue/issue-description.tsx";
import { IssueTitle } from "../issue/issue-title.tsx";
import { SessionTitle } from "../session/session-title.tsx";

afterEach(() => {
  cleanup();
  localStorage.clear();
});

const save = vi.fn();
const edited = { editable: true, draftKey: "k" };
test.each([
  {
    name: "An issue's title",
    field: (value: string) => <IssueTitle {...edited} title={value} onSave={save} />,
  },
  {
    name: "An issue's description",
    field: (value: string) => (
      <IssueDescription {...edited} description={value} empty="" onSave={save} />
    ),
  },
  {
    name: "A session's title",
    field: (value: string) => (
      <SessionTitle draftKey="k" title={value} named automatic="" rename={save} />
    ),
  },
])(
  "$name that a teammate changed meanwhile stays when its field is left as it was",
  ({ field }) => {
    save.mockClear();
    const { rerender } = render(field("Old words"));
    const open = () => fireEvent.click(screen.getByRole("button"));
    const box = () => screen.getByRole<HTMLInputElement>("textbox");
    open();
    fireEvent.change(box(), { target: { value: "Old words, and" } });
    fireEvent.change(box(), { target: { value: "Old words" } });
    rerender(field("New words"));
    act(() => box().blur());
    expect(save).not.toHaveBeenCalled();

    open();
    expect(box().value).toBe("New words");
    fireEvent.change(box(), { target: { value: "Newer words" } });
    act(() => box().blur());
    expect(save.mock.calls.map(([words]) => words)).toEqual(["Newer words"]);
  },
);
