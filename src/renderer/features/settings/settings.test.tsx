// @vitest-environment jsdom

import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import type { CallResult } from "../../../shared/channels.ts";
import type { ShellState } from "../../../shared/shell-state.ts";
import { ada, harbour, localState } from "../../lib/test-state.ts";
import { saveNotificationPref } from "../../notifications/notification-prefs.ts";
import { App } from "../../shell/app.tsx";
import { emptyScreens } from "../../shell/test-screens.tsx";
import { type BridgeMembers, TestBridge, testState } from "../../test-bridge.ts";
import goOn from "../go-on/index.tsx";
import { accountRows } from "./account-rows.ts";
import settings from "./index.tsx";
import { settingsNav } from "./sections.ts";

beforeAll(() => settings.Component.preload?.());
beforeEach(() => localStorage.clear());
afterEach(cleanup);
// The test page lays nothing out.
Element.prototype.scrollIntoView = () => {};

const refused = (message: string): CallResult => ({ ok: false, error: { message, code: null } });
const ok = (data: unknown): CallResult => ({ ok: true, data });

interface Options {
  state?: Partial<ShellState>;
  members?: BridgeMembers;
  answers?: Record<string, (input: unknown) => CallResult | Promise<CallResult>>;
}

/** The settings, and the calls that they make. */
function openSettings(section: string, { state, members, answers = {} }: Options = {}) {
  const calls: string[] = [];
  const background = new TestBridge({
    state,
    members,
    answer: (path, input) => {
      calls.push(path);
      return answers[path]?.(input) ?? ok([]);
    },
  });
  render(
    <App
      bridge={background.bridge}
      initialState={background.state}
      initialTabs={{ tabs: [], activeId: null, closed: [] }}
      initialRoute={{ kind: "settings" }}
      features={[settings, goOn, emptyScreens]}
    />,
  );
  go(section);
  return { background, calls };
}

const go = (section: string) => fireEvent.click(screen.getByRole("button", { name: section }));
const hosted: Partial<ShellState> = {
  backend: "hosted",
  apiUrl: "https://api.example.com",
  auth: { status: "signed-in", user: ada },
};

test.each<[Partial<ShellState>, string]>([
  [{ backend: "local", ready: true }, "General, This machine, Account, Model key"],
  [{ backend: "local", ready: false }, "General, This machine, Account"],
  [{ backend: "hosted", ready: false }, "General, This machine, Account"],
  [
    { backend: "hosted", ready: true },
    "General, This machine, Account, Model key, Workspace, People, Agents, Integrations, Usage",
  ],
])("%j can open %s", (state, sections) => {
  const labels = settingsNav(testState(state)).map(({ label }) => label);
  expect(labels.join(", ")).toBe(sections);
});

test("a notification that another window turns on is on here, too", () => {
  openSettings("General");
  const sound = screen.getByRole("switch", { name: "Play a sound" });
  expect(sound.getAttribute("aria-checked")).toBe("false");
  saveNotificationPref(localStorage, "sound", true);
  act(() => void window.dispatchEvent(new StorageEvent("storage")));
  expect(sound.getAttribute("aria-checked")).toBe("true");
});

test("a section that comes back shows what it knew, and reads nothing", async () => {
  const { calls } = openSettings("Workspace", {
    state: hosted,
    answers: { "settings.summary": () => ok({ people: 1, agents: 0 }) },
  });
  expect(await screen.findByText("1 member")).toBeTruthy();
  go("General");
  go("Workspace");
  expect(screen.getByText("None seen yet")).toBeTruthy();
  expect(calls.filter((path) => path === "settings.summary")).toHaveLength(1);
});

test("a section that cannot be read says why, and tries again", async () => {
  let isDown = true;
  openSettings("Agents", {
    state: hosted,
    answers: { "agents.list": () => (isDown ? refused("The service is away.") : ok([])) },
  });
  expect(await screen.findByText("Agents could not be read")).toBeTruthy();
  expect(screen.getByText("The service is away.")).toBeTruthy();
  isDown = false;
  fireEvent.click(screen.getByRole("button", { name: "Try again" }));
  expect(await screen.findByText("No agents seen yet")).toBeTruthy();
});

test("usage that this copy is too old to read says how to update", async () => {
  const tooOld = "This copy of Quillmere (0.9.0) is too old: the service needs 1.0.0 or newer.";
  openSettings("Usage", { state: hosted, answers: { "costs.workspace": () => refused(tooOld) } });
  expect(await screen.findByText("Usage could not be read just now")).toBeTruthy();
  expect(screen.getByText(tooOld)).toBeTruthy();
});

test("a refused key stays in its field with the provider's sentence; an accepted one leaves", async () => {
  const sent: unknown[] = [];
  const status = { hostedRuns: false, anthropic: { connected: false } };
  openSettings("Model key", {
    answers: {
      "modelKeys.status": () =>
        ok(
          sent.length > 1
            ? { ...status, local: { provider: "openai", hint: "x4Qd", source: "settings" } }
            : status,
        ),
      "modelKeys.add": (input) =>
        sent.push(input) > 1 ? ok({ hint: "x4Qd" }) : refused("OpenAI did not accept that key."),
    },
  });
  fireEvent.click(await screen.findByRole("radio", { name: "OpenAI" }));
  const field = screen.getByLabelText<HTMLInputElement>("OpenAI API key");
  expect(field.type).toBe("password");
  const save = () => fireEvent.click(screen.getByRole("button", { name: "Save key" }));
  fireEvent.change(field, { target: { value: " sk-secret-x4Qd " } });
  save();
  expect((await screen.findByRole("alert")).textContent).toBe("OpenAI did not accept that key.");
  expect(field.value).toBe(" sk-secret-x4Qd ");
  save();
  expect(await screen.findByText("OpenAI key ending in x4Qd")).toBeTruthy();
  expect(field.value).toBe("");
  expect(sent).toEqual(Array(2).fill({ provider: "openai", key: "sk-secret-x4Qd" }));
});

test("writes of another account are sent only after a yes, and a refusal stays with them", async () => {
  const group = { owner: "u9", name: "Ben", count: 12, oldestAt: "2026-12-01T00:00:00.000Z" };
  const sent: string[] = [];
  openSettings("This machine", {
    state: hosted,
    members: {
      outbox: {
        parked: async () => (sent.length > 1 ? [] : [group]),
        sendAsMe: async (owner) => {
          if (sent.push(owner) === 1) throw new Error("The outbox is busy sending.");
          return [];
        },
      },
    },
  });
  const send = () => fireEvent.click(screen.getByRole("button", { name: "Send as me" }));
  await screen.findByText("12 writes are waiting for Ben to sign in on this Mac.");
  await screen.findByRole("button", { name: "Send as me" });
  send();
  expect(screen.getByText(/^Send all 12 as Ada Moreno\?/)).toBeTruthy();
  expect(sent).toEqual([]);
  send();
  expect(await screen.findByText("The outbox is busy sending.")).toBeTruthy();
  send();
  send();
  await expect.poll(() => screen.queryByText(/waiting for Ben/)).toBeNull();
  expect(sent).toEqual(["u9", "u9"]);
});

test("a repository that is removed leaves the list of Local workspaces, too", async () => {
  const pier = { path: "/pier", name: "pier", repository: null };
  let saved = [pier];
  openSettings("This machine", {
    state: localState({ localPerTeam: true, localTeams: [harbour] }),
    members: {
      local: {
        enabledRepositories: async () => saved,
        repositoryLocalWorkspaces: async () => ({
          workspaces: [harbour],
          repositories: saved.map((row) => ({
            ...row,
            backend: "local",
            current: null,
            suggested: null,
            why: null,
          })),
        }),
        async removeRepository() {
          saved = [];
          return { ok: true };
        },
      },
    },
  });
  expect(await screen.findByLabelText("pier saves to Harbour")).toBeTruthy();
  fireEvent.click(await screen.findByRole("button", { name: "Remove pier" }));
  fireEvent.click(screen.getByRole("button", { name: "Stop saving" }));
  await expect.poll(() => screen.queryByLabelText("pier saves to Harbour")).toBeNull();
});

test("on a hosted workspace a repository is added to the one on show", async () => {
  const plans: unknown[] = [];
  const crane = { path: "/crane", name: "crane", repository: "acme/crane", isShared: false };
  const harborlight = { orgId: "org_1", name: "Harborlight", role: null, signIn: true };
  const docks = { orgId: "org_2", name: "Docks", role: null, signIn: false };
  openSettings("This machine", {
    state: {
      ...hosted,
      hostedWorkspaces: [harborlight, docks],
      hostedWorkspace: docks,
      localTeams: [harbour],
    },
    members: {
      local: {
        enabledRepositories: async () => [crane],
        pickRepositories: async () => [{ path: "/pier", name: "pier", remote: true, error: null }],
        async enableRepositories(plan) {
          plans.push(plan);
          return { ok: true, enabled: ["/pier"] };
        },
      },
    },
  });
  expect(await screen.findByText(/Those that you add here save to Docks\./)).toBeTruthy();
  // The workspace's people see it, so it does not read as "Not shared".
  expect(await screen.findByText("/crane")).toBeTruthy();
  fireEvent.click(await screen.findByRole("button", { name: "Add another repository" }));
  fireEvent.click(await screen.findByRole("button", { name: "Save sessions here" }));
  expect(await screen.findByText("Saving is on in pier.")).toBeTruthy();
  const repositories = [{ path: "/pier", share: null, workspace: "org_2" }];
  expect(plans).toMatchObject([{ backend: "hosted", repositories }]);
});

test("a repository that is saved already can be shared, where it has a remote", async () => {
  const saved = [
    { path: "/pier", name: "pier", repository: "acme/pier", isShared: false },
    { path: "/notes", name: "notes", repository: null },
    { path: "/moved", name: "moved", repository: null, isMissing: true },
  ];
  openSettings("This machine", {
    state: localState({}),
    members: {
      local: {
        enabledRepositories: async () => structuredClone(saved),
        async shareRepository(path, isShared) {
          const row = saved.find((one) => one.path === path);
          if (row) row.isShared = isShared;
          return { ok: true };
        },
      },
    },
  });
  const share = await screen.findByRole("switch", { name: "Share pier with your team" });
  expect(share.getAttribute("aria-checked")).toBe("false");
  fireEvent.click(share);
  await expect.poll(() => share.getAttribute("aria-checked")).toBe("true");
  expect(screen.queryByRole("switch", { name: "Share notes with your team" })).toBeNull();
  expect(screen.getByText(/^Nothing is saved here: \/moved is gone\./)).toBeTruthy();
});

test.each([
  { place: "the settings", leaves: false, stays: "Local workspaces" },
  { place: "a screen opened meanwhile", leaves: true, stays: "screen-inbox" },
])("the first repository in a workspace leaves the person in $place", async (example) => {
  const isTicked = Promise.withResolvers<void>();
  const pier = { path: "/pier", name: "pier", repository: null, backend: "local" as const };
  const { background } = openSettings("This machine", {
    state: localState({ localTeams: [harbour] }),
    members: {
      local: {
        repositoryLocalWorkspaces: async () => ({
          workspaces: [harbour],
          repositories: [{ ...pier, current: null, suggested: null, why: null }],
        }),
        async setRepositoryLocalMembership() {
          await isTicked.promise;
          background.publish({ localPerTeam: true, localWorkspace: harbour });
          return { ok: true, message: "Saved from now on." };
        },
      },
    },
  });
  fireEvent.click(await screen.findByLabelText("pier saves to Harbour"));
  fireEvent.click(await screen.findByRole("button", { name: "Switch and add" }));
  if (example.leaves) act(() => background.sendRoute({ kind: "inbox" }));
  await act(async () => isTicked.resolve());
  const shown = () => screen.queryByText(example.stays) ?? screen.queryByTestId(example.stays);
  await expect.poll(shown).toBeTruthy();
});

const tracker = {
  id: "linear",
  displayName: "Linear",
  summary: "Bring issues in.",
  credentialLabel: "Linear API key",
  scopeLabel: "Team",
};
const synced = {
  ok: true,
  neverSynced: false,
  itemsCreated: 2,
  itemsUpdated: 0,
  live: { registered: false },
  skippedScopes: [],
};

test("a tracker is connected with a key, and its first sync counts along until it ends", async () => {
  let reads = 0;
  let isConnected = false;
  const { calls } = openSettings("Integrations", {
    state: hosted,
    answers: {
      "github.status": () => refused("No."),
      "integrations.connect": (input) => {
        if (Object(input).credential === "wrong") return refused("Linear did not accept that key.");
        isConnected = true;
        return ok(null);
      },
      "integrations.list": () => {
        if (!isConnected) return ok([{ ...tracker, connected: false }]);
        reads += 1;
        const running = reads < 2;
        const status = { ...synced, running, progress: { done: 1 } };
        return ok([
          { ...tracker, connected: true, writable: false, connection: { scope: {} }, status },
        ]);
      },
    },
  });
  const field = await screen.findByLabelText<HTMLInputElement>("Linear API key");
  const connect = () => fireEvent.click(screen.getByRole("button", { name: "Connect Linear" }));
  connect();
  expect(await screen.findByText("Paste the API key first.")).toBeTruthy();
  fireEvent.change(field, { target: { value: "wrong" } });
  connect();
  expect(await screen.findByText("Linear did not accept that key.")).toBeTruthy();
  expect(field.value).toBe("wrong");
  fireEvent.change(field, { target: { value: " right " } });
  connect();
  expect(await screen.findByText(/^Syncing, 1 issue so far/)).toBeTruthy();
  expect(await screen.findByText(/^Synced/)).toBeTruthy();
  // GitHub's part was not blanked by its failure, and is read once more with the end of the sync.
  expect(screen.getByText(/^GitHub's connection could not be read just now/)).toBeTruthy();
  await expect.poll(() => calls.filter((path) => path === "github.status").length).toBe(3);
});

test("who looks elsewhere while a tracker connects finds it connected", async () => {
  const isAccepted = Promise.withResolvers<void>();
  let connection = {};
  openSettings("Integrations", {
    state: hosted,
    answers: {
      "integrations.connect": async () => {
        await isAccepted.promise;
        connection = { connected: true, connection: { scope: {} }, status: synced };
        return ok(null);
      },
      "integrations.list": () => ok([{ ...tracker, connected: false, ...connection }]),
    },
  });
  fireEvent.change(await screen.findByLabelText("Linear API key"), { target: { value: "right" } });
  fireEvent.click(screen.getByRole("button", { name: "Connect Linear" }));
  go("General");
  await act(async () => isAccepted.resolve());
  go("Integrations");
  expect(await screen.findByText(/^Synced/)).toBeTruthy();
});

test("a sign-in that fails from here is told in the title bar", async () => {
  const message = "The browser did not come back.";
  const members = { shell: { signIn: async () => ({ ok: false, message }) } };
  openSettings("Account", { state: localState(), members });
  fireEvent.click(screen.getAllByRole("button", { name: "Sign in" }).at(-1) ?? document.body);
  expect((await screen.findByTitle(message)).textContent).toBe("Sign-in failed, try again");
});

test.each<[string, ShellState, string[]]>([
  ["Local without a service", testState({ available: { local: true, hosted: false } }), []],
  ["Local, signed out", localState(), ["Use hosted", "Sign in"]],
  [
    "Local, signed in",
    localState({ hostedAccount: ada }),
    ["Use hosted", "Open hosted workspace", "Sign out"],
  ],
  ["held on Local", localState({ hostedAccount: ada, pinned: "local" }), []],
  ["hosted, signed in", testState(hosted), ["Use Local", "Not you? Switch account", "Sign out"]],
  [
    "hosted, signing in",
    testState({ ...hosted, auth: { status: "signing-in" } }),
    ["Use Local", "Waiting for the browser"],
  ],
  [
    "hosted, with somebody else from the browser",
    testState({
      ...hosted,
      auth: { status: "confirm-account", current: ada, next: { ...ada, name: "Ben" } },
    }),
    ["Use Local", "Switch to Ben", `Keep ${ada.name}`],
  ],
])("%s offers %j", (_, state, buttons) => {
  const offered = accountRows(state).flatMap((row) => row.buttons.map(({ label }) => label));
  expect(offered).toEqual(buttons);
});
