// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test } from "vitest";
import { TextField } from "../controls/field.tsx";
import { CheckBox } from "../controls/tick.tsx";
import { ConfirmDialog } from "./confirm.tsx";
import { Dialog } from "./dialog.tsx";

afterEach(cleanup);

const press = (key: string, init: KeyboardEventInit = {}) =>
  fireEvent.keyDown(document.activeElement ?? document.body, { key, ...init });

const button = (name: string) => screen.getByRole("button", { name });

const titles = () => screen.queryAllByRole("dialog").map((one) => one.getAttribute("aria-label"));

function Deletion({ answers }: { answers: (string | undefined)[] }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        Open
      </button>
      <ConfirmDialog
        open={isOpen}
        title="Delete this doc?"
        body="Its versions go with it."
        confirmLabel="Delete"
        onConfirm={async () => answers.shift()}
        onClose={() => setOpen(false)}
      />
    </>
  );
}

test("a refusal stays in the dialog, and the next try clears it", async () => {
  render(<Deletion answers={["Someone is editing it.", undefined]} />);
  button("Open").focus();
  fireEvent.click(button("Open"));
  fireEvent.click(button("Delete"));
  expect(button("Working…").getAttribute("aria-disabled")).toBe("true");
  expect((await screen.findByRole("alert")).textContent).toBe("Someone is editing it.");

  fireEvent.click(button("Delete"));
  expect(screen.queryByRole("alert")).toBeNull();
  await expect.poll(titles).toEqual([]);
  await expect.poll(() => document.activeElement?.textContent).toBe("Open");
});

test("a refusal is forgotten when the dialog closes", async () => {
  render(<Deletion answers={["Someone is editing it."]} />);
  fireEvent.click(button("Open"));
  fireEvent.click(button("Delete"));
  await screen.findByRole("alert");
  fireEvent.click(button("Cancel"));
  fireEvent.click(button("Open"));
  expect(screen.queryByRole("alert")).toBeNull();
});

function Nested() {
  const [isInnerOpen, setInnerOpen] = useState(false);
  const [isOpen, setOpen] = useState(true);
  const [name, setName] = useState("");
  if (!isOpen) return null;
  return (
    <Dialog title="Outer" width={400} onClose={() => setOpen(false)}>
      <TextField
        label="Name"
        value={name}
        onValueChange={setName}
        onKeyDown={(event) => {
          if (event.key === "Escape" && name !== "") event.preventDefault();
        }}
      />
      <button type="button" onClick={() => setInnerOpen(true)}>
        Ask
      </button>
      {isInnerOpen && (
        <Dialog title="Inner" width={400} onClose={() => setInnerOpen(false)}>
          Sure?
        </Dialog>
      )}
    </Dialog>
  );
}

test("Escape closes one dialog at a time, and none when something in it took the key", () => {
  render(<Nested />);
  fireEvent.click(button("Ask"));
  press("Escape", { isComposing: true });
  expect(titles()).toEqual(["Outer", "Inner"]);
  press("Escape");
  expect(titles()).toEqual(["Outer"]);

  const field = screen.getByRole("textbox", { name: "Name" });
  field.focus();
  fireEvent.change(field, { target: { value: "a" } });
  press("Escape");
  expect(titles()).toEqual(["Outer"]);
  fireEvent.change(field, { target: { value: "" } });
  press("Escape");
  expect(titles()).toEqual([]);
});

function OneAfterTheOther() {
  const [shown, setShown] = useState<"Palette" | "New session">();
  return (
    <>
      <button type="button" onClick={() => setShown("Palette")}>
        Search
      </button>
      {shown && (
        <Dialog key={shown} title={shown} width={400} onClose={() => setShown(undefined)}>
          <button type="button" onClick={() => setShown("New session")}>
            Go on
          </button>
        </Dialog>
      )}
    </>
  );
}

test("the focus goes back to where it was before the dialog that led to this one", async () => {
  render(<OneAfterTheOther />);
  button("Search").focus();
  fireEvent.click(button("Search"));
  button("Go on").focus();
  fireEvent.click(button("Go on"));
  expect(titles()).toEqual(["New session"]);
  // The first one gives the focus back a moment after it has gone.
  await new Promise((done) => setTimeout(done, 10));
  press("Escape");
  await expect.poll(() => document.activeElement).toBe(button("Search"));
});

test("a dialog begins at the first field that can be changed", () => {
  render(
    <Dialog title="Save to" width={400} onClose={() => {}}>
      <CheckBox label="Personal" checked disabled />
      <CheckBox label="Tide watchers" checked={false} />
    </Dialog>,
  );
  expect(document.activeElement).toBe(screen.getByRole("checkbox", { name: "Tide watchers" }));
});
