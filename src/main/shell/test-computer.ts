/*
 * Runs the real shell controller on a made-up outside world, so that tests can play sign-ins,
 * backends and restarts without a network. A test sets fields on the computer, calls start() and
 * then watches the published states and the recorded calls. The functions handed to the shell read
 * those fields when they are called, so a change made after the start counts too. Several starts
 * share the credential, the facts and the settings file.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ProcedureCallError } from "@quillmere/api-client/client-errors.ts";
import type { ProcedureErrorData } from "@quillmere/api-client/procedure-error-data.ts";
import type { Backend, LocalTeamOption, ShellState, ShellUser } from "../../shared/shell-state.ts";
import { ConfigFile } from "./config-file.ts";
import { ShellController } from "./shell-controller.ts";
import type { ShellDeps } from "./shell-deps.ts";
import type { ShellFacts } from "./shell-facts.ts";
import { savedChoices, shellMemory } from "./shell-memory.ts";
import type { SignInRecord } from "./sign-in-state.ts";

export const ADA: ShellUser = { id: "user_ada", name: "Ada", email: "ada@acme.example" };
export const BEN: ShellUser = { id: "user_ben", name: "Ben", email: "ben@acme.example" };

type Credential = SignInRecord & { accessToken: string };
type Answer = (input: unknown) => unknown;

/** A browser window that a sign-in opened. */
export interface OpenBrowser {
  apiUrl: string;
  chooseAccount: boolean;
  /**
   * Like fail, it settles the waiting sign-in and then gives the shell a turn to react before its
   * own promise resolves.
   */
  comeBack: (user: ShellUser) => Promise<void>;
  fail: (message: string) => Promise<void>;
}

/** A computer in memory with its settings in a real file: what a test changes here, the shell finds. */
export class TestComputer {
  /**
   * Undefined means signed out.
   */
  credential: Credential | undefined;
  facts: ShellFacts = {
    forced: undefined,
    localAvailable: false,
    deviceName: null,
    hostedUrl: "https://api.acme.example",
    legacyBoundUrl: null,
    teamName: "Acme",
    localTeam: null,
    localTeams: [],
    localWorkspace: null,
    localPerTeam: false,
    localRepositoryCounts: {},
    hostedWorkspaces: [],
  };
  /** What the backends answer, by procedure path. */
  readonly answers = new Map<string, Answer>([["workspace.get", () => ({ name: "Acme" })]]);
  /** Each call that reached a backend: "query workspace.get @org_1". */
  readonly calls: string[] = [];
  readonly counted: string[] = [];
  readonly log: string[] = [];
  readonly browsers: OpenBrowser[] = [];
  readonly discarded: ShellUser[] = [];
  /**
   * Only the temporary folder is made here. The "profile" folder inside it does not exist yet, as
   * on a first start.
   */
  readonly configPath = join(mkdtempSync(join(tmpdir(), "qm-shell-")), "profile", "config.json");
  /**
   * The shell's clock, in milliseconds. It stands still until a test moves it.
   */
  now = 1_000_000;
  listReads = 0;
  /** What the hosted service lists gets into the facts. */
  readList: () => void = () => {};
  verifications = 0;
  acceptsSignIn = true;
  pictures = new Map<string, string>();
  prepare: (team: LocalTeamOption) => void = () => {};
  beforeSignOut: () => Promise<void> = async () => {};
  commit: () => void = () => {};

  /**
   * Writes the credential straight away, without a browser. It keeps the hosted address of this
   * moment, so a later change to the facts leaves the credential bound to the old one.
   */
  signIn(user: ShellUser, token = `token of ${user.id}`): void {
    const { id, name, email } = user;
    this.credential = {
      userId: id,
      displayName: name ?? undefined,
      email: email ?? undefined,
      apiUrl: this.facts.hostedUrl ?? undefined,
      accessToken: token,
    };
  }

  /**
   * Reads the same path anew at each call, so a second start finds what an earlier one saved.
   */
  config(): ConfigFile {
    return new ConfigFile(this.configPath, { warn: (line) => this.log.push(line) });
  }

  /** The app starts. */
  start(times: { signInTimeoutMs?: number; signOutRevokeMs?: number } = {}): Shell {
    const file = this.config();
    const controller = new ShellController(
      { ...shellMemory(file), ...this.#outside() },
      savedChoices(file.current),
      { ...times, now: () => this.now },
    );
    const published: ShellState[] = [];
    // Collects states from here on; what the constructor itself may publish is not in the list.
    controller.onState((state) => published.push(state));
    return { controller, published };
  }

  #outside(): Omit<ShellDeps, keyof ReturnType<typeof shellMemory>> {
    return {
      facts: (localWorkspace) => {
        // The shell's choice wins over the localWorkspace set in the facts. An id that is not
        // among the local teams gives null.
        const selected = this.facts.localTeams.find(({ orgId }) => orgId === localWorkspace);
        return { ...this.facts, localWorkspace: selected ?? null };
      },
      readCredentials: () => this.credential,
      credentialStamp: () =>
        this.credential && {
          account: `${this.credential.userId}@${this.credential.apiUrl}`,
          token: this.credential.accessToken,
        },
      openClient: (backend, apiUrl, workspace) => this.#client(backend, apiUrl, workspace),
      webUrl: (backend) => `https://${backend}.acme.example`,
      refreshHostedWorkspaces: async () => {
        this.listReads += 1;
        this.readList();
      },
      prepareLocalWorkspace: (team) => this.prepare(team),
      loadPicture: async (url) => this.pictures.get(url) ?? null,
      signIn: (apiUrl, { signal, chooseAccount }) =>
        new Promise((resolve, reject) => {
          signal.addEventListener("abort", () => reject(signal.reason));
          this.browsers.push({
            apiUrl,
            chooseAccount,
            comeBack: (user) => {
              resolve({
                user,
                // Coming back does not sign anyone in yet; the credential is written when the
                // shell commits. The test's hook runs first, so one that throws leaves the old
                // credential in place.
                commit: () => {
                  this.commit();
                  this.signIn(user);
                },
                discard: () => this.discarded.push(user),
              });
              return settled();
            },
            fail: (message) => {
              reject(new Error(message));
              return settled();
            },
          });
        }),
      onSignedIn: () => {},
      verifySignIn: async () => {
        this.verifications += 1;
        return this.acceptsSignIn;
      },
      beforeSignOut: () => this.beforeSignOut(),
      signOut: () => {
        this.credential = undefined;
      },
      countCall: (path) => this.counted.push(path),
      log: (line) => this.log.push(line),
    };
  }

  #client(backend: Backend, apiUrl: string | null, workspace: string | null) {
    // Thrown when the client is opened, before any call could be recorded.
    if (backend === "hosted" && apiUrl === null) throw new Error("No Quillmere API is configured.");
    const call = (kind: string) => async (path: string, input: unknown) => {
      this.calls.push(`${kind} ${path} @${workspace ?? backend}`);
      // A path without an answer gives undefined. An answer that throws rejects the call, because
      // this function is async.
      return this.answers.get(path)?.(input);
    };
    return { query: call("query"), mutate: call("mutate") };
  }
}

export interface Shell {
  controller: ShellController;
  /** Every state that was published, oldest first. */
  published: ShellState[];
}

/** A backend's answer that refuses the call. */
export function refuse(data: ProcedureErrorData, message = "Refused."): () => never {
  // Throws when the call is made and not when the test sets it up, so it can be stored among the
  // answers.
  return () => {
    throw new ProcedureCallError(message, { data });
  };
}

/** Lets everything run that waits for nothing outside. */
export function settled(): Promise<void> {
  // Promise callbacks that are already queued, and those they queue in turn, run before
  // setImmediate fires. Timers and network answers are not waited for.
  return new Promise((resolve) => setImmediate(resolve));
}
