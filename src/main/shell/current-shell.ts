import { messageOf } from "@quillmere/schema/words.ts";
import type { HostedWorkspaceChoice } from "../../shared/app-config.ts";
import {
  type Backend,
  clampSidebarWidth,
  type ShellAuth,
  type ShellState,
  windowWorkspaceOrg,
} from "../../shared/shell-state.ts";
import { hostedTabKeys, sidebarWidthKey } from "../../shared/workspace-keys.ts";
import { baseState, resolveHostedWorkspace } from "./base-state.ts";
import type { ProcedureClient, ShellDeps } from "./shell-deps.ts";
import { chooseBackend, type ShellFacts } from "./shell-facts.ts";
import { authFor, SIGN_IN_REFUSED } from "./sign-in-state.ts";

export interface ShellChoices {
  preferred: Backend | undefined;
  /** The Local team to show; null for Personal. */
  localWorkspace: string | null;
  /** The hosted workspace to show; null for the sign-in's own. */
  hostedWorkspace: HostedWorkspaceChoice | null;
}

/** The one state that all windows show, and the choices and client that go with it. */
export class CurrentShell {
  /** What the person chose. A choice that this computer cannot follow waits here. */
  readonly choices: ShellChoices;
  /** The stamp of a token that the API refused. It counts while that token is on disk. */
  refusedToken: string | undefined;

  readonly #deps: ShellDeps;
  readonly #onStartOver: () => void;
  readonly #listeners = new Set<{ listener: (state: ShellState) => void }>();
  #generation = 0;
  #state: ShellState;
  #client: ProcedureClient | undefined;
  #localDaemon: "up" | "down" | null = null;

  constructor(deps: ShellDeps, choices: ShellChoices, onStartOver: () => void) {
    this.#deps = deps;
    this.choices = { ...choices };
    this.#onStartOver = onStartOver;
    this.#state = this.compute();
  }

  get state(): ShellState {
    return this.#state;
  }

  onState(listener: (state: ShellState) => void): () => void {
    const entry = { listener };
    this.#listeners.add(entry);
    return () => {
      this.#listeners.delete(entry);
    };
  }

  publish(state: ShellState): ShellState {
    this.#state = state;
    for (const { listener } of [...this.#listeners]) listener(state);
    return state;
  }

  /** What this computer says now. Nobody is told. */
  compute(): ShellState {
    const { preferred, localWorkspace, hostedWorkspace } = this.choices;
    const facts = this.#deps.facts(localWorkspace);
    const backend = chooseBackend(facts, preferred);
    const hostedAuth = this.#hostedAuth(facts);
    const hostedAccount = hostedAuth.status === "signed-in" ? hostedAuth.user : null;
    const accountId = hostedAccount?.id ?? null;
    const state = baseState({
      backend,
      facts,
      auth: backend === "local" ? { status: "not-required" } : hostedAuth,
      hostedAccount,
      hostedWorkspace: resolveHostedWorkspace(facts.hostedWorkspaces, hostedWorkspace, accountId),
      teamWebUrl: this.#deps.webUrl("hosted", facts.hostedUrl),
      webUrl: this.#deps.webUrl(backend, facts.hostedUrl),
      generation: this.#generation,
    });
    const savedWidth = this.#deps.sidebarWidth(sidebarWidthKey(state));
    return {
      ...state,
      sidebarWidth: clampSidebarWidth(savedWidth),
      ...(backend === "local" && this.#localDaemon && { localDaemon: this.#localDaemon }),
    };
  }

  /** Another backend, account or workspace: every screen begins anew. */
  startOver(): ShellState {
    this.#generation += 1;
    this.#client = undefined;
    const state = this.publish(this.compute());
    this.#onStartOver();
    return state;
  }

  /** The way to the workspace shown, opened at its first use. */
  client(): ProcedureClient {
    const { backend, apiUrl, hostedAccount } = this.#state;
    const workspace = windowWorkspaceOrg(this.#state);
    this.#client ??= this.#deps.openClient(backend, apiUrl, workspace, hostedAccount?.id);
    return this.#client;
  }

  setLocalDaemon(word: "up" | "down" | null): ShellState {
    this.#localDaemon = word;
    if ((this.#state.localDaemon ?? null) === word) return this.#state;
    return this.publish({ ...this.#state, localDaemon: word });
  }

  chooseHostedWorkspace(choice: HostedWorkspaceChoice | null): void {
    const kept = this.choices.hostedWorkspace;
    this.choices.hostedWorkspace = choice;
    if (kept?.orgId === choice?.orgId && kept?.userId === choice?.userId) return;
    this.#deps.persistHostedWorkspace(choice);
  }

  /**
   * The account in view has gone: its tabs and its choice of a workspace go too. A failed write is
   * only logged, since the change of account has to show all the same.
   */
  forgetHostedAccount(): void {
    this.attempt("forgetting the tabs", () => {
      const keys = hostedTabKeys(this.#state, this.choices.hostedWorkspace);
      for (const key of keys) this.#deps.clearTabs(key);
    });
    this.attempt("forgetting the workspace", () => this.chooseHostedWorkspace(null));
  }

  /** Does what must not hold up the rest. */
  attempt(what: string, act: () => void): void {
    try {
      act();
    } catch (error) {
      this.#deps.log(`${what}: ${messageOf(error)}`);
    }
  }

  #hostedAuth({ hostedUrl, legacyBoundUrl }: ShellFacts): ShellAuth {
    const credential = this.#deps.readCredentials();
    const auth = authFor({ backend: "hosted", credential, hostedUrl, legacyBoundUrl });
    if (auth.status !== "signed-in" || !this.refusedToken) return auth;
    if (this.#deps.credentialStamp()?.token === this.refusedToken) {
      return { status: "signed-out", reason: SIGN_IN_REFUSED };
    }
    this.refusedToken = undefined;
    return auth;
  }
}
