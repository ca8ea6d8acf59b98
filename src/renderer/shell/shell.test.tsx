// @vitest-environment jsdom

import type { Route } from "@quillmere/schema/places.ts";
import { SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { Modal } from "@quillmere/ui/dialogs/modal.tsx";
import { isAction } from "@quillmere/ui/menus/entries.ts";
import { tabSet } from "@quillmere/ui/tabs/test-tabs.ts";
import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { useEffect, useState } from "react";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import nav from "../features/nav/index.tsx";
import palette from "../features/palette/index.tsx";
import { useDesktopOpenEntries } from "../lib/open-entries.ts";
import { TestBridge, type TestBridgeOptions } from "../test-bridge.ts";
import { App } from "./app.tsx";
import { defineFeature, type Feature } from "./feature.ts";
import { lazy } from "./lazy.tsx";
import { useNavigate, useNewSessionDialog, useRoute } from "./shell-context.ts";
import { emptyScreens } from "./test-screens.tsx";

beforeAll(() => palette.Component.preload?.());
afterEach(cleanup);
// The test page lays nothing out.
Element.prototype.scrollIntoView = () => {};

interface WindowOptions extends TestBridgeOptions {
  features?: Feature[];
  initialRoute?: Route;
}

function openWindow({ features = [], initialRoute, tabs, ...options }: WindowOptions = {}) {
  const background = new TestBridge({ tabs, ...options });
  const { bridge, state } = background;
  const all = [...features, emptyScreens];
  render(
    <App
      bridge={bridge}
      initialState={state}
      initialTabs={tabs}
      initialRoute={initialRoute}
      features={all}
    />,
  );
  return background;
}

/** A feature that counts how often it starts. */
function counted(id: string, rest: Partial<Feature>) {
  const starts = vi.fn();
  const Component = () => {
    useState(starts);
    return <p>{`${id} stands`}</p>;
  };
  return { starts, feature: defineFeature({ id, slot: "main", Component, ...rest }) };
}

const press = (code: string, init: KeyboardEventInit = {}) =>
  fireEvent.keyDown(document.activeElement ?? document.body, { code, ctrlKey: true, ...init });

const openTabs = () => within(screen.getByRole("navigation", { name: "Open tabs" }));

test("screens start over with each generation, the tabs stay", async () => {
  const inbox = counted("inbox", { routes: ["inbox"] });
  const watcher = counted("watcher", { slot: "topBarActions" });
  const tabs = tabSet("inbox* home");
  const background = openWindow({ features: [inbox.feature, watcher.feature], tabs });
  const [mounts] = [inbox.starts.mock.calls.length];
  act(() => void background.publish({ sidebarWidth: 300 }));
  expect(inbox.starts).toHaveBeenCalledTimes(mounts);
  act(() => void background.publish({ deviceName: "Laptop" }));
  expect(inbox.starts).toHaveBeenCalledTimes(2 * mounts);
  expect(watcher.starts).toHaveBeenCalledTimes(2 * mounts);
  expect(openTabs().getByRole("button", { name: "Inbox" })).toBeTruthy();
});

test("another workspace has its own tabs, and a late save does not reach them", async () => {
  const background = openWindow({ tabs: tabSet("inbox* home") });
  background.tabs = tabSet("sessions*");
  background.state = { ...background.state, generation: 2 };
  fireEvent.click(openTabs().getByRole("button", { name: "Home" }));
  act(() => void background.publish({ localWorkspace: { orgId: "org_1", name: "Harbor" } }));
  expect(await openTabs().findByRole("button", { name: "Sessions" })).toBeTruthy();
  expect(openTabs().queryByRole("button", { name: "Inbox" })).toBeNull();
  expect(background.tabs).toEqual(tabSet("sessions*"));
});

test("while the workspace is out of reach only settings and setup open", () => {
  const background = openWindow({
    state: { ready: false, available: { local: false, hosted: false } },
    tabs: tabSet("home* settings"),
  });
  expect(screen.getByTestId("gate-local")).toBeTruthy();
  fireEvent.click(openTabs().getByRole("button", { name: "Settings" }));
  expect(screen.getByTestId("screen-settings")).toBeTruthy();
  act(() => void background.publish({ ready: true }));
  fireEvent.click(openTabs().getByRole("button", { name: "Home" }));
  expect(screen.getByTestId("screen-home")).toBeTruthy();
});

test.each([
  { failure: new Error("No such list."), told: "No such list." },
  { failure: new TypeError("rows.map is not a function"), told: undefined },
])("a screen that throws $failure leaves the rest of the window standing", ({ failure, told }) => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  let isBroken = true;
  const Component = () => {
    if (isBroken) throw failure;
    return <p>Here again</p>;
  };
  const inbox = defineFeature({ id: "inbox", slot: "main", routes: ["inbox"], Component });
  const watcher = defineFeature({ id: "watcher", slot: "topBarActions", Component });
  openWindow({ features: [inbox, watcher], tabs: tabSet("inbox* home") });
  expect(screen.getByText("This screen stopped working.")).toBeTruthy();
  expect(screen.queryByText(failure.message)?.textContent).toBe(told);
  isBroken = false;
  fireEvent.click(screen.getByRole("button", { name: "Try again" }));
  expect(screen.getByText("Here again")).toBeTruthy();
  expect(screen.getByTestId("new-session")).toBeTruthy();
});

test("the way to every screen stays when a count beside it fails", async () => {
  const told = vi.spyOn(console, "error").mockImplementation(() => {});
  openWindow({ features: [nav], answer: () => ({ ok: true, data: {} }) });
  await vi.waitFor(() => expect(told).toHaveBeenCalled());
  expect(screen.getByRole("button", { name: "Issues" })).toBeTruthy();
});

test("a screen loads when it is opened; one that does not load says so until it does", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const load = vi.fn(async () => ({ default: () => <p>The inbox</p> }));
  load.mockRejectedValueOnce(new Error("Failed to fetch dynamically imported module"));
  const inbox = defineFeature({
    id: "inbox",
    slot: "main",
    routes: ["inbox"],
    Component: lazy(load),
  });
  openWindow({ features: [inbox], tabs: tabSet("home* inbox") });
  expect(load).not.toHaveBeenCalled();
  fireEvent.click(openTabs().getByRole("button", { name: "Inbox" }));
  expect(await screen.findByText("This screen did not load.")).toBeTruthy();
  fireEvent.click(screen.getByRole("button", { name: "Try again" }));
  expect(await screen.findByText("The inbox")).toBeTruthy();
});

test("setup has the window to itself, and what watches over it goes on", () => {
  const watcher = counted("watcher", { slot: "topBarActions" });
  openWindow({ features: [watcher.feature], initialRoute: { kind: "setup" } });
  expect(screen.queryByRole("navigation")).toBeNull();
  expect(screen.queryByRole("complementary")).toBeNull();
  expect(screen.queryByTestId("new-session")?.closest("[hidden]")).toBeTruthy();
  expect(watcher.starts).toHaveBeenCalled();
});

test("a New session dialog takes the place of a tab wherever one is asked for", () => {
  const Dialog = () => {
    const { request, close, host } = useNewSessionDialog();
    useEffect(host, [host]);
    return request && <SecondaryButton onClick={close}>Not now</SecondaryButton>;
  };
  const dialog = defineFeature({ id: "dialog", slot: "topBarActions", Component: Dialog });
  const background = openWindow({ features: [dialog], tabs: tabSet("inbox*") });
  const closeDialog = () => fireEvent.click(screen.getByRole("button", { name: "Not now" }));
  fireEvent.click(screen.getByTestId("new-session"));
  closeDialog();
  act(() => background.sendRoute({ kind: "new", prompt: "Fix it" }));
  closeDialog();
  expect(openTabs().getAllByRole("button", { name: /^Close/ })).toHaveLength(1);
});

test.each([
  { goes: "on", until: "Home", shown: "issues", tabs: ["Issues", "Inbox"] },
  { goes: "on", until: "Inbox", shown: "inbox", tabs: ["Home", "Inbox"] },
  { goes: "to a tab", until: "Inbox", shown: "inbox", tabs: ["Home", "Inbox", "Issues"] },
])("Home goes $goes after a wait: who is at $until by then is at $shown", async (row) => {
  const wait = Promise.withResolvers<void>();
  const Component = () => {
    const navigate = useNavigate();
    const go = row.goes === "on" ? navigate : navigate.open;
    const sync = () => wait.promise.then(() => go({ kind: "issues" }));
    return <SecondaryButton onClick={sync}>Sync</SecondaryButton>;
  };
  const home = defineFeature({ id: "home", slot: "main", routes: ["home"], Component });
  openWindow({ features: [home], tabs: tabSet("home* inbox") });
  fireEvent.click(screen.getByRole("button", { name: "Sync" }));
  fireEvent.click(openTabs().getByRole("button", { name: row.until }));
  await act(async () => wait.resolve());
  expect(screen.getByTestId(`screen-${row.shown}`)).toBeTruthy();
  const closers = openTabs().getAllByRole("button", { name: /^Close/ });
  expect(closers.map((one) => one.getAttribute("aria-label"))).toEqual(
    row.tabs.map((name) => `Close ${name}`),
  );
});

test("menus on Local open an address in every way, and copy a link only to what has a screen", () => {
  const Entries = () => {
    const entriesFor = useDesktopOpenEntries();
    const labels = ["/sessions/s1", "/billing"].map((href) =>
      entriesFor(href).flatMap((entry) => (isAction(entry) ? entry.label : [])),
    );
    return labels.map((some) => <p key={some.length}>{some.join(", ")}</p>);
  };
  const inbox = defineFeature({ id: "inbox", slot: "main", routes: ["inbox"], Component: Entries });
  openWindow({ features: [inbox], tabs: tabSet("inbox*") });
  expect(screen.getByText("Open, Open in new tab, Open in new window, Copy link")).toBeTruthy();
  expect(screen.getByText("Open, Open in new tab")).toBeTruthy();
});

test("the menu and the keys do the same", () => {
  const background = openWindow({ tabs: tabSet("home* inbox sessions") });
  const current = () =>
    document.querySelector("nav [aria-current]")?.getAttribute("aria-label") ?? "none";
  press("Digit2");
  expect(current()).toBe("Inbox");
  act(() => background.sendCommand("next-tab"));
  expect(current()).toBe("Sessions");
  press("KeyW");
  expect(current()).toBe("Inbox");
  act(() => background.sendCommand("reopen-tab"));
  expect(current()).toBe("Sessions");
  act(() => background.sendRoute({ kind: "issue", id: "FER-128" }));
  expect(current()).toBe("FER-128");
  press("KeyB");
  expect(screen.queryByRole("complementary")).toBeNull();
});

test("behind a dialog no key and no menu changes anything", () => {
  const background = openWindow({ tabs: tabSet("home* inbox") });
  press("Slash");
  for (const code of ["KeyW", "Digit2", "KeyB", "Comma"]) expect(press(code)).toBe(false);
  act(() => background.sendCommand("close-tab"));
  press("Escape", { key: "Escape", ctrlKey: false });
  expect(openTabs().getByRole("button", { current: "page" }).ariaLabel).toBe("Home");
  expect(screen.getByRole("complementary")).toBeTruthy();
});

test("the focus on a tab that closes goes to the next one", () => {
  openWindow({ tabs: tabSet("home* inbox") });
  const focused = () => document.activeElement?.getAttribute("aria-label");
  openTabs().getByRole("button", { name: "Home" }).focus();
  press("KeyW");
  expect(focused()).toBe("Inbox");
  press("KeyW");
  expect(focused()).toBe("Open a new tab");
});

test("Escape closes one layer after the other", () => {
  openWindow({ features: [palette], tabs: tabSet("home*") });
  const layers = () => screen.queryAllByRole("dialog").map((one) => one.getAttribute("aria-label"));
  press("KeyK");
  press("Slash");
  expect(layers()).toEqual(["Search or jump to", "Keyboard shortcuts"]);
  // The arrow keys scroll only what has the focus itself.
  expect(document.activeElement).toHaveProperty("tabIndex", 0);
  press("Escape", { key: "Escape", ctrlKey: false });
  expect(layers()).toEqual(["Search or jump to"]);
  press("Escape", { key: "Escape", ctrlKey: false });
  expect(layers()).toEqual([]);
  press("Slash");
  press("KeyK");
  expect(layers()).toEqual(["Search or jump to"]);
});

test("Option types brackets in a field on a Mac, and is a shortcut elsewhere", () => {
  const Field = () => <input aria-label="Draft" />;
  const inbox = defineFeature({ id: "inbox", slot: "main", routes: ["inbox"], Component: Field });
  openWindow({ platform: "darwin", features: [inbox], tabs: tabSet("home inbox*") });
  const optionOne = { altKey: true, ctrlKey: false, key: "[" };
  screen.getByRole("textbox").focus();
  expect(press("Digit1", optionOne)).toBe(true);
  expect(screen.getByRole("textbox")).toBeTruthy();
  screen.getByRole("textbox").blur();
  expect(press("Digit1", optionOne)).toBe(false);
  expect(screen.queryByRole("textbox")).toBeNull();
});

test("a button that leads to another screen hands the focus to that screen", async () => {
  const Component = () => {
    const navigate = useNavigate();
    return (
      <SecondaryButton onClick={() => navigate({ kind: "issues" })}>Open issues</SecondaryButton>
    );
  };
  const home = defineFeature({ id: "home", slot: "main", routes: ["home"], Component });
  openWindow({ features: [home], tabs: tabSet("home*") });
  const button = within(screen.getByRole("main")).getByRole("button", { name: "Open issues" });
  button.focus();
  fireEvent.click(button);
  expect(button.isConnected).toBe(false);
  expect(document.activeElement).not.toBe(document.body);
  expect(screen.getByRole("main").contains(document.activeElement)).toBe(true);
});

test("where a key or the palette leads has the focus, not the button pressed before", async () => {
  openWindow({ features: [palette], tabs: tabSet("home* inbox") });
  const sidebar = within(screen.getByRole("complementary"));
  const pressSettings = () => {
    const button = sidebar.getByRole("button", { name: "Settings" });
    button.focus();
    fireEvent.click(button);
    expect(document.activeElement).toBe(button);
  };
  const hasFocus = (screenId: string) =>
    document.activeElement?.contains(screen.queryByTestId(screenId)) &&
    document.activeElement !== document.body;

  pressSettings();
  press("Digit2");
  expect(hasFocus("screen-inbox")).toBe(true);
  pressSettings();
  press("KeyK");
  const field = screen.getByRole("combobox");
  fireEvent.change(field, { target: { value: "home" } });
  fireEvent.keyDown(field, { key: "Enter" });
  // A closed layer gives the focus back in the next turn, if nobody has it.
  await new Promise((resolve) => setTimeout(resolve));
  expect(hasFocus("screen-home")).toBe(true);
});

test("a key that leads from one place to the next gives the focus anew, so that it is read out", async () => {
  openWindow({ features: [palette], tabs: tabSet("home* inbox") });
  press("Digit2");
  const inbox = document.activeElement;
  const told: (string | null | undefined)[] = [];
  inbox?.addEventListener("focus", () => told.push(inbox.getAttribute("aria-label")));
  press("Digit1");
  await expect.poll(() => told).toEqual(["Home"]);
});

test("a screen that tidies its own address takes the focus from nobody", () => {
  const Session = () => {
    const navigate = useNavigate();
    useEffect(() => {
      const tidy = () => navigate({ kind: "session", id: "s1" }, { replace: true });
      window.addEventListener("tidy", tidy);
      return () => window.removeEventListener("tidy", tidy);
    }, [navigate]);
    return <p>{`At ${JSON.stringify(useRoute())}`}</p>;
  };
  const session = defineFeature({
    id: "session",
    slot: "main",
    routes: ["session"],
    Component: Session,
  });
  const event = "01JDZ3K5T0ABCDEFGHJKMNPQRS";
  const initialRoute = { kind: "session", id: "s1", event } as const;
  openWindow({ features: [session], tabs: tabSet("home*"), initialRoute });
  const settings = screen.getByRole("button", { name: "Settings" });
  settings.focus();
  press("ShiftLeft");
  act(() => void window.dispatchEvent(new Event("tidy")));
  expect(screen.getByText('At {"kind":"session","id":"s1"}')).toBeTruthy();
  expect(document.activeElement).toBe(settings);
});

test.each<[string, (background: TestBridge) => void]>([
  ["a key", () => press("Digit2")],
  ["a link from outside", (background) => background.sendRoute({ kind: "home" })],
])("%s to another place leaves the field that somebody writes in", (_, lead) => {
  const onSaved = vi.fn();
  const Component = () => (
    <input aria-label="Title" onBlur={({ target }) => onSaved(target.value)} />
  );
  const issue = defineFeature({ id: "issue", slot: "main", routes: ["inbox"], Component });
  const background = openWindow({ features: [issue], tabs: tabSet("inbox* home") });
  const field = screen.getByRole("textbox", { name: "Title" });
  field.focus();
  fireEvent.change(field, { target: { value: "Tides" } });
  act(() => lead(background));
  expect(screen.getByTestId("screen-home")).toBeTruthy();
  expect(onSaved).toHaveBeenCalledExactlyOnceWith("Tides");
});

test("a link from outside takes nobody out of the field of a dialog", () => {
  const Component = () => (
    <Modal label="New session" width={400} onClose={() => {}}>
      <input />
    </Modal>
  );
  const dialog = defineFeature({ id: "dialog", slot: "topBarActions", Component });
  const background = openWindow({ features: [dialog], tabs: tabSet("inbox*") });
  const field = screen.getByRole("textbox");
  fireEvent.click(field);
  act(() => background.sendRoute({ kind: "home" }));
  expect(screen.getByTestId("screen-home")).toBeTruthy();
  expect(document.activeElement).toBe(field);
});

test("a button that goes once it has done its part leaves the focus in the panel", async () => {
  const hosted = { backend: "hosted", apiUrl: "https://api.quillmere.example" } as const;
  const auth = { status: "signing-in" } as const;
  const background = openWindow({
    state: { ...hosted, auth, ready: false },
    tabs: tabSet("home*"),
  });
  const cancel = screen.getByTestId("sign-in-cancel");
  cancel.focus();
  fireEvent.click(cancel);
  act(() => void background.publish({ auth: { status: "signed-out" } }));
  expect(cancel.isConnected).toBe(false);
  await expect.poll(() => document.activeElement).not.toBe(document.body);
  expect(document.activeElement?.contains(screen.getByTestId("sign-in"))).toBe(true);
});
