/*
 * Runs the command-line tool's `team` verbs and turns its answers into results for the window. A
 * write checks its input, goes through `#act` to `#run`, and reports back only once the tool has
 * said yes. The views are never built from those answers: they are read from this computer's
 * files, so `fresh` and `#act` read them after the tool has run. Which team is in view is held
 * outside and asked for through the options.
 */
import { type Environment, homeFolder } from "@quillmere/computer/environment.ts";
import {
  LocalTeamInvitation,
  type LocalTeamMembersView,
  type LocalTeamView,
  type WaitingInvitation,
} from "@quillmere/schema/bridge/teams.ts";
import { EMAIL, ORG_ID } from "@quillmere/schema/ids.ts";
import { understoodList } from "@quillmere/schema/understood-list.ts";
import { z } from "zod";
import type { LocalTeamResult } from "../../shared/bridge.ts";
import type { ActionResult } from "../../shared/channels.ts";
import type { CliCommand } from "../cli/command.ts";
import { type CliJsonResult, runQuillmereJson } from "../cli/run.ts";
import { cleanName } from "../shell/clean-name.ts";
import { localTeamMembers, localTeamView, type SelectedTeam } from "./local-team-view.ts";

const EMAIL_MAX = 320;
/**
 * Neither a dash nor a space can pass, so an id that matches cannot be taken for a flag when it
 * becomes an argument of the tool.
 */
const INVITATION_ID = /^[A-Za-z0-9_]{1,200}$/;

/** These act on one team, which a window in view may name. */
const ON_CURRENT_TEAM: ReadonlySet<string> = new Set(["rename", "invite", "invitations", "revoke"]);

const NAME_REFUSED = "Give the team a name of 1 to 80 characters.";
const NOT_A_TEAM = "That is not one of your Local teams.";
const NO_INVITATION = "That invitation could not be found.";

/**
 * Text of the wrong type reads as absent instead of failing the whole answer, and the sentences
 * then fall back to what the person typed.
 */
const TextIfAny = z.string().optional().catch(undefined);
const TeamAnswer = z.object({
  team: z.object({ orgId: TextIfAny, name: TextIfAny }).catch({}),
  invitation: z.object({ email: TextIfAny }).catch({}),
  switcherUpdated: z.unknown().optional(),
});
type TeamAnswer = z.infer<typeof TeamAnswer>;

/**
 * An `invitations` field that is missing or no list reads as an empty list, so the call still
 * succeeds.
 */
const Invitations = z.object({ invitations: understoodList(LocalTeamInvitation).catch([]) });
const Waiting: z.ZodType<WaitingInvitation> = z.object({
  id: z.string(),
  orgId: z.string().regex(ORG_ID),
  team: z.string(),
  email: z.string(),
});
const WaitingInvitations = z.object({ invitations: understoodList(Waiting).catch([]) });

interface LocalTeamOptions {
  /**
   * Called again for each run, as `selected` is, so neither the command nor the team is remembered
   * from when the service was made.
   */
  cli: () => CliCommand | undefined;
  env: Environment;
  selected: () => SelectedTeam;
  /** Makes the window show a team. */
  select: (orgId: string) => void;
  /** This computer's files have changed. */
  onChange: () => void;
}

/** Makes and changes Local teams with the command-line tool, which asks the service. */
export class LocalTeamService {
  readonly #options: LocalTeamOptions;

  constructor(options: LocalTeamOptions) {
    this.#options = options;
  }

  view(): LocalTeamView {
    return localTeamView(this.#options.selected(), this.#options.env);
  }

  members(): LocalTeamMembersView | null {
    return localTeamMembers(this.#options.selected(), this.#options.env);
  }

  /** The view after asking the service; when it does not answer, as it was. */
  async fresh(): Promise<LocalTeamView> {
    // The outcome is dropped on purpose: after a failure the view below still comes from the files
    // as they stand. Someone who is signed out causes no run, but `onChange` is called all the
    // same.
    if (this.view().signedIn) await this.#run("teams");
    this.#options.onChange();
    return this.view();
  }

  async create(name: unknown): Promise<LocalTeamResult> {
    const cleaned = cleanName(name);
    if (!cleaned) return refused(NAME_REFUSED);
    // The team to show comes from the answer, since a new team has no id before the tool replies.
    // Without a usable id the team is still made, and the window stays where it is.
    return this.#act(["create", cleaned], ({ team }) => ({
      message: `Made ${team.name ?? cleaned}, with you as its admin. This Mac uses it now.`,
      show: team.orgId,
    }));
  }

  async rename(name: unknown): Promise<LocalTeamResult> {
    const cleaned = cleanName(name);
    if (!cleaned) return refused(NAME_REFUSED);
    return this.#act(["rename", cleaned], ({ team, switcherUpdated }) => {
      const renamed = team.name ?? cleaned;
      // Only a literal `false` brings the longer sentence. An answer that leaves `switcherUpdated`
      // out counts as a plain rename.
      const message =
        switcherUpdated === false
          ? `Renamed to ${renamed} in Quillmere. Sign-in has not taken the new name yet, so some screens may show the old one for now.`
          : `Renamed to ${renamed}.`;
      return { message };
    });
  }

  /** Lets this computer share with another team. */
  async use(orgId: unknown): Promise<LocalTeamResult> {
    // The id comes from the window as `unknown`, so its form is checked before it becomes an
    // argument. Whether the person belongs to that team is for the tool to answer.
    if (typeof orgId !== "string" || !ORG_ID.test(orgId)) return refused(NOT_A_TEAM);
    return this.#act(["use", orgId], ({ team }) => ({
      message: `This Mac uses ${team.name ?? "that team"} now.`,
      show: orgId,
    }));
  }

  async invite(email: unknown): Promise<LocalTeamResult> {
    // Trimmed first, so spaces around a pasted address neither fail the pattern nor count towards
    // the length.
    const address = typeof email === "string" ? email.trim() : "";
    if (!EMAIL.test(address) || address.length > EMAIL_MAX) {
      return refused("That does not look like an email address.");
    }
    return this.#act(["invite", address], ({ invitation }) => ({
      message: `Invited ${invitation.email ?? address}. They get an email from Quillmere with a link to join.`,
    }));
  }

  async revoke(id: unknown): Promise<LocalTeamResult> {
    if (!isInvitationId(id)) return refused(NO_INVITATION);
    return this.#act(["revoke", id], () => ({ message: "Withdrew the invitation." }));
  }

  async accept(id: unknown): Promise<LocalTeamResult> {
    if (!isInvitationId(id)) return refused(NO_INVITATION);
    // Unlike `revoke`, this verb is not in `ON_CURRENT_TEAM`: the invitation belongs to a team
    // that need not be in view, so no `--team` is sent and the answer says which team to show.
    return this.#act(["accept", id], ({ team }) => ({
      message: `You joined ${team.name ?? "the team"}.`,
      show: team.orgId,
    }));
  }

  /** The invitations that the team in view has sent. */
  async invitations(): Promise<ActionResult<{ invitations: LocalTeamInvitation[] }>> {
    const answer = await this.#run("invitations");
    return answer.ok ? { ok: true, ...Invitations.parse(answer.value) } : answer;
  }

  /** The invitations that wait for the signed-in person. */
  async invited(): Promise<ActionResult<{ invitations: WaitingInvitation[] }>> {
    // Signed out, nobody can be invited, so the list is empty and not an error, and the tool is
    // not run.
    if (!this.view().signedIn) return { ok: true, invitations: [] };
    const answer = await this.#run("invited");
    return answer.ok ? { ok: true, ...WaitingInvitations.parse(answer.value) } : answer;
  }

  /** `told` makes the sentence of a write that worked, and may name a team to show then. */
  async #act(
    args: [verb: string, value: string],
    told: (answer: TeamAnswer) => { message: string; show?: string },
  ): Promise<LocalTeamResult> {
    // The order matters. A refusal returns before anything is announced or selected, and the view
    // is read last, after `select`, so that it can already show the new team. An id that does not
    // fit `ORG_ID` is passed over without failing the write, which has happened by then.
    const answer = await this.#run(...args);
    if (!answer.ok) return answer;
    const { message, show } = told(TeamAnswer.parse(answer.value));
    this.#options.onChange();
    if (show !== undefined && ORG_ID.test(show)) this.#options.select(show);
    return { ok: true, view: this.view(), message };
  }

  /** To look at a team never changes which one this computer shares with: the verb names it. */
  async #run(verb: string, ...values: string[]): Promise<CliJsonResult> {
    // Here `undefined` means that no `--team` is sent, either because the verb does not act on the
    // team in view or because Local is one place. `null` is Personal, which has no team to act on.
    // With team T in view, `rename` and "Crew" become `team rename --team T Crew`, while `create`
    // and "Crew" become `team create Crew`.
    const selected = ON_CURRENT_TEAM.has(verb) ? this.#options.selected() : undefined;
    if (selected === null) {
      return refused(
        "Personal is just you. Open one of your Local teams in the workspace menu first.",
      );
    }
    if (selected !== undefined && !ORG_ID.test(selected)) return refused(NOT_A_TEAM);
    const team = selected === undefined ? [] : ["--team", selected];
    const { cli, env } = this.#options;
    return runQuillmereJson(cli(), ["team", verb, ...team, ...values], { cwd: homeFolder(env) });
  }
}

function isInvitationId(id: unknown): id is string {
  return typeof id === "string" && INVITATION_ID.test(id);
}

function refused(message: string): { ok: false; message: string } {
  return { ok: false, message };
}
