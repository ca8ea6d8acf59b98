import type { Route } from "@quillmere/schema/places.ts";
import type { TabsState } from "@quillmere/ui/tabs/tab-set.ts";
import type { Bridge } from "../shared/bridge.ts";
import type { CallResult, MenuCommand } from "../shared/channels.ts";
import type { ShellState } from "../shared/shell-state.ts";

/** A computer with Local set up and nobody signed in. */
export function testState(changes: Partial<ShellState> = {}): ShellState {
  return {
    backend: "local",
    available: { local: true, hosted: false },
    pinned: null,
    apiUrl: null,
    auth: { status: changes.backend === "hosted" ? "signed-out" : "not-required" },
    hostedAccount: null,
    team: null,
    localTeam: null,
    localTeams: [],
    localWorkspace: null,
    localPerTeam: false,
    localRepositoryCounts: {},
    hostedWorkspaces: [],
    hostedWorkspace: null,
    deviceName: null,
    workspace: { id: null, name: "Personal" },
    ready: true,
    generation: 1,
    webUrl: "https://app.quillmere.example",
    sidebarWidth: 232,
    ...changes,
  };
}

export interface TestBridgeOptions {
  platform?: string;
  state?: Partial<ShellState>;
  tabs?: TabsState;
  /** The backend's answer to a procedure. */
  answer?: (path: string, input: unknown) => CallResult | Promise<CallResult>;
  /** What else this test's background process does. */
  members?: BridgeMembers;
}

/** Some members of some of the bridge's groups. */
export type BridgeMembers = { [Group in keyof Bridge]?: Partial<Bridge[Group]> };

/**
 * A background process in memory, for tests of what stands in a window. Members that it does not
 * know never answer.
 */
export class TestBridge {
  state: ShellState;
  tabs: object | null;
  readonly #platform: string;
  readonly #answer: NonNullable<TestBridgeOptions["answer"]>;
  readonly #members: BridgeMembers;
  readonly #states = new Set<(state: ShellState) => void>();
  readonly #routes = new Set<(route: Route) => void>();
  readonly #commands = new Set<(command: MenuCommand) => void>();

  constructor({ platform = "linux", state, tabs, answer, members }: TestBridgeOptions = {}) {
    this.#platform = platform;
    this.state = testState(state);
    this.tabs = tabs ?? null;
    this.#answer = answer ?? (() => ({ ok: true, data: [] }));
    this.#members = members ?? {};
  }

  /** Publishes a state; each but a change of the width starts a new generation. */
  publish(changes: Partial<ShellState>): ShellState {
    const generation = this.state.generation + ("sidebarWidth" in changes ? 0 : 1);
    this.state = { ...this.state, generation, ...changes };
    for (const listener of this.#states) listener(this.state);
    return this.state;
  }

  sendRoute(route: Route): void {
    for (const listener of this.#routes) listener(route);
  }

  sendCommand(command: MenuCommand): void {
    for (const listener of this.#commands) listener(command);
  }

  get bridge(): Bridge {
    const groups = Object.entries(this.#members).map(([name, group]) => [
      name,
      withRest(Object(group)),
    ]);
    return withRest<Bridge>({
      platform: this.#platform,
      version: "1.2.3",
      vibrancy: false,
      ...Object.fromEntries(groups),
      shell: this.#shell,
      api: {
        query: async (path, input) => this.#answer(path, input),
        mutate: async (path, input) => this.#answer(path, input),
        stream: () => () => {},
        ...this.#members.api,
      },
      navigation: {
        onNavigate: subscribe(this.#routes),
        onCommand: subscribe(this.#commands),
        initialRoute: async () => null,
      },
    });
  }

  get #shell(): Bridge["shell"] {
    return withRest<Bridge["shell"]>({
      getState: async () => this.state,
      onState: subscribe(this.#states),
      getTabs: async () => ({ ...this.tabs }),
      setTabs: async (tabs, generation) => {
        if (generation === this.state.generation) this.tabs = tabs;
      },
      setSidebarWidth: async (sidebarWidth) => this.publish({ sidebarWidth }),
      switchBackend: async (backend) => this.publish({ backend }),
      ...this.#members.shell,
    });
  }
}

function subscribe<Value>(listeners: Set<(value: Value) => void>) {
  return (listener: (value: Value) => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
}

function withRest<Group extends object>(members: Partial<Group>): Group {
  return new Proxy(Object.create(null), {
    get: (_, name) => Reflect.get(members, name) ?? restMember(String(name)),
  });
}

function restMember(name: string): unknown {
  if (/^on[A-Z]/.test(name)) return () => () => {};
  const call = () => new Promise(() => {});
  return new Proxy(call, { get: (_, member) => restMember(String(member)) });
}
