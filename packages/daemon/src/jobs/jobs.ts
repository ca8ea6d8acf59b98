import { localTeamOf } from "@quillmere/api-client/hosted-workspaces.ts";
import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { createOutbox, defaultOutboxDir } from "@quillmere/api-client/outbox.ts";
import { hasSharingAnswers } from "@quillmere/api-client/sharing-answers.ts";
import { signedInUser } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { AttentionPresence } from "@quillmere/schema/attention.ts";
import { z } from "zod";
import type { ActionRequest } from "../actions/action.ts";
import { type ActionAnswer, type ActionFamilies, answerAction } from "../actions/answer-action.ts";
import type { SessionPublisher } from "../git-share/publish-sessions.ts";
import { Linear } from "../linear/linear.ts";
import { readKeptKey } from "../model/kept-key.ts";
import { accessInEnvironment } from "../model/model-access.ts";
import type { NoteWriter } from "../model/note-writer.ts";
import type { OwnModel } from "../model/own-model.ts";
import { mayUseSubscription } from "../model/subscription.ts";
import { refreshMembersFiles } from "../team/members-files.ts";
import { teamActions } from "../team/team-actions.ts";
import { TeamLayers } from "../team/team-layers.ts";
import { orderReturns, readCopyOrders } from "../team-copies/orders.ts";
import type { LocalStores } from "../threads/local-stores.ts";
import { AppPresence } from "./app-presence.ts";
import { Schedule } from "./schedule.ts";

const SIGN_IN_LOOK_MS = 5_000;
const MEMBERS_MS = 10 * 60_000;
const OUTBOX_MS = 30_000;
const COPIES_MS = 5_000;
const PUBLISH_MS = 60_000;
const LINEAR_LOOK_MS = 10_000;
const NOTES_MS = 60_000;

const AppOpen = z.object({ idle: z.boolean(), onBattery: z.boolean() });

export interface JobsOptions {
  env: Environment;
  stores: LocalStores;
  /** What teammates' computers tell of their sessions now, for one workspace. */
  onPresence(workspaceId: string, told: AttentionPresence[]): void;
  now(): number;
  log(line: string): void;
}

/**
 * What the daemon does beside answering: with teams, trackers and the hosted service. The code of a
 * job is loaded once there is something to do.
 */
export class Jobs {
  readonly #options: JobsOptions;
  readonly #schedule: Schedule;
  readonly #presence: AppPresence;
  readonly #linear: Linear;
  readonly #layers: TeamLayers;
  readonly #families: ActionFamilies;
  /** Who is signed in and shares with which team, as it was looked at last. */
  #account = "";
  #model: Promise<OwnModel> | undefined;

  constructor(options: JobsOptions) {
    const { env, now, log } = options;
    this.#options = options;
    this.#schedule = new Schedule(log);
    this.#presence = new AppPresence(now);
    this.#linear = new Linear(options);
    this.#layers = new TeamLayers({
      ...options,
      onTeamChange: () =>
        void this.#refreshMembers().catch((error: Error) => log(`Team members: ${error.message}`)),
    });
    this.#families = {
      team: teamActions({
        env,
        now,
        layers: this.#layers,
        refresh: async () => {
          // What fails is tried again by itself.
          await Promise.allSettled([this.#refreshMembers(), this.#layers.refresh()]);
        },
      }),
      integrations: {
        ...this.#linear.actions,
        appOpen: ({ body }) => this.#presence.heard(AppOpen.parse(body)),
      },
    };
  }

  start(): void {
    const { env } = this.#options;
    const { signal } = this.#schedule;
    const isLocal = () => readDeviceConfig(env) !== undefined;
    this.#schedule.every(SIGN_IN_LOOK_MS, "Sign-in", () => this.#lookAtAccount());
    this.#schedule.every(MEMBERS_MS, "Team members", () => this.#refreshMembers());
    const outbox = createOutbox({ dir: defaultOutboxDir(env) });
    this.#schedule.every(OUTBOX_MS, "Waiting writes", async () => {
      if (outbox.pending() === 0) return;
      const { flushHostedOutbox } = await import("../hosted/flush-outbox.ts");
      await flushHostedOutbox(outbox, env);
    });
    let hasLooked = false;
    this.#schedule.every(COPIES_MS, "Copies for teams", async () => {
      if (!hasLooked) orderReturns(env);
      hasLooked = true;
      if (readCopyOrders(env).length === 0 || !isLocal() || !this.#presence.mayWork()) return;
      const { copyMovedRepositories } = await import("../team-copies/copy-repositories.ts");
      await copyMovedRepositories({ ...this.#options, signal });
    });
    let publisher: SessionPublisher | undefined;
    this.#schedule.every(PUBLISH_MS, "Sharing", async () => {
      if (!hasSharingAnswers(env) || !isLocal() || !this.#presence.mayWork()) return;
      const { SessionPublisher } = await import("../git-share/publish-sessions.ts");
      publisher ??= new SessionPublisher({ ...this.#options, signal });
      await publisher.publish();
    });
    let notes: NoteWriter | undefined;
    this.#schedule.every(NOTES_MS, "Notes", async () => {
      if (!hasModel(env) || !isLocal() || !this.#presence.mayWork()) return;
      const { NoteWriter } = await import("../model/note-writer.ts");
      const mayUsePlan = () => mayUseSubscription(env) && this.#presence.isAway;
      notes ??= new NoteWriter({ ...this.#options, model: await this.model(), mayUsePlan, signal });
      await notes.write();
      const { writeKnowledge } = await import("../model/knowledge-writer.ts");
      await writeKnowledge({ ...this.#options, model: await this.model(), signal });
    });
    this.#schedule.every(LINEAR_LOOK_MS, "Linear", async () => {
      if (isLocal() && this.#presence.mayWork()) {
        await this.#linear.syncWhenDue(this.#presence.isOpen);
      }
    });
  }

  /** The person's own model, loaded when it is first needed. */
  model(): Promise<OwnModel> {
    this.#model ??= import("../model/own-model.ts").then(
      ({ OwnModel }) => new OwnModel(this.#options),
    );
    return this.#model;
  }

  async stop(): Promise<void> {
    await Promise.all([this.#schedule.stop(), this.#layers.stop()]);
  }

  answer(name: readonly [string, string], request: ActionRequest): Promise<ActionAnswer> {
    return answerAction(this.#families, name, request, (error, where) =>
      this.#options.log(`${where}: ${error instanceof Error ? error.stack : error}`),
    );
  }

  /** A sign-in, a sign-out or another team shows within seconds, without anybody telling. */
  async #lookAtAccount(): Promise<void> {
    const { env } = this.#options;
    await this.#layers.refresh();
    const userId = signedInUser(env);
    const account = `${userId} ${localTeamOf(env, userId)?.orgId}`;
    if (account === this.#account) return;
    const isFirst = this.#account === "";
    this.#account = account;
    if (!isFirst) await this.#refreshMembers();
  }

  #refreshMembers(): Promise<void> {
    const { env, now } = this.#options;
    return refreshMembersFiles(env, now);
  }
}

function hasModel(env: Environment): boolean {
  return (
    accessInEnvironment(env) !== undefined ||
    readKeptKey(env) !== undefined ||
    mayUseSubscription(env)
  );
}
