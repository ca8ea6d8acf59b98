// @vitest-environment jsdom

import type { Route } from "@quillmere/schema/places.ts";
import { cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { ShellState } from "../../shared/shell-state.ts";
import { App } from "../shell/app.tsx";
import { type BridgeMembers, TestBridge } from "../test-bridge.ts";

// Without this the window of one test would still be in the document for the next, and its queries
// could match twice.
afterEach(cleanup);
// The test page lays nothing out.
Element.prototype.scrollIntoView = () => {};

/** A window in which no feature claims any place. */
function openAt(initialRoute: Route, state?: Partial<ShellState>, members?: BridgeMembers) {
  // App starts from the state that TestBridge hands back, not from the partial one given here, so
  // the window and the bridge begin alike.
  const { bridge, state: initialState } = new TestBridge({ state, members });
  render(<App {...{ bridge, initialState, initialRoute }} features={[]} />);
}

// "inbox" passes isDestination and gets a placeholder with its own title. "setup" and "doc" do
// not, and fall through to the home screen.
test.each<[Route, string, string]>([
  [{ kind: "home" }, "screen-home", "Pick a session, or start one"],
  [{ kind: "session", id: "0d5c1f7e" }, "screen-placeholder-session", "0d5c1f7e"],
  [{ kind: "new" }, "screen-placeholder-new", "New session is coming to the app"],
  [{ kind: "inbox" }, "screen-placeholder-inbox", "Inbox is coming to the app"],
  [{ kind: "settings" }, "screen-settings", "Quillmere 1.2.3"],
  [{ kind: "setup" }, "screen-home", "Pick a session, or start one"],
  [{ kind: "doc", id: "0d5c1f7e" }, "screen-home", "Pick a session, or start one"],
])("a place that no feature claims, %j, shows %s", async (route, testId, words) => {
  openAt(route);
  // The search stays inside the screen, since the frame around it may hold the same words.
  expect(within(await screen.findByTestId(testId)).getByText(words)).toBeTruthy();
});

const HOSTED = {
  backend: "hosted",
  available: { local: true, hosted: true },
  apiUrl: "https://api.quillmere.example:8443/v1",
} as const;
/**
 * Without an email, whoLine gives the name alone, which is the text the fourth row below expects.
 */
const auth = { status: "signed-in", user: { id: "u1", name: "Ada", email: null } } as const;

// The last column is the argument list of the single call expected. For the install it is empty,
// so the click event must not be passed on to it.
test.each<[Partial<ShellState>, string, string, unknown[]]>([
  [{ available: HOSTED.available }, "Local, on this device", "Use hosted", ["hosted"]],
  [HOSTED, "Hosted, api.quillmere.example:8443", "Use Local", ["local"]],
  [HOSTED, "Not signed in", "Sign in", [{ chooseAccount: true }]],
  [{ ...HOSTED, auth }, "Ada", "Not you? Switch account", [{ chooseAccount: true }]],
  [{}, "Version 1.3.0 is ready. Restart Quillmere to finish.", "Restart to update", []],
])("the window's own settings for %j say %j and offer %j", async (state, words, name, asked) => {
  // The promise never settles, so nothing after the click can depend on an outcome. One mock
  // stands for all three asks, and comparing its whole call list also shows that a click asks just
  // once.
  const ask = vi.fn(() => new Promise<never>(() => {}));
  // The update is ready in each row, though only the last row looks at it.
  const getStatus = async () => ({ status: "ready", version: "1.3.0" }) as const;
  openAt({ kind: "settings" }, state, {
    shell: { switchBackend: ask, signIn: ask },
    updates: { getStatus, install: ask },
  });
  const settings = within(await screen.findByTestId("screen-settings"));
  expect(await settings.findByText(words)).toBeTruthy();
  fireEvent.click(await settings.findByRole("button", { name }));
  expect(ask.mock.calls).toEqual([asked]);
});
