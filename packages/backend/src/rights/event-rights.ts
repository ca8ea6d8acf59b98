/*
 * Decides whether a caller may write an event. One table gives every event type a role and, where
 * needed, an ownership check and an outside source. `needRight` looks up the type, tests the role
 * first and ownership second, and throws a `Refusal` at the first that fails. Parts in a session
 * are judged by `hasRole`, admin rights by `mayManage`. `isAmongOwn` runs the ownership half
 * alone, and `toldBy` reports the source, which `needRight` itself does not weigh.
 */
import type { EventType, LoggedEvent, PayloadOf } from "@quillmere/schema/events/types.ts";
import type { ReadContext } from "../read-context.ts";
import { Refusal } from "../refusal.ts";
import {
  OPEN_ISSUE,
  OWN_CLAIM,
  OWN_DEVICE,
  OWN_EARLIER_MEMORY,
  OWN_ISSUE,
  OWN_MACHINE,
  OWN_MEMORY,
  OWN_NAME,
  OWN_PARENT,
  type Ownership,
} from "./ownership.ts";
import { type Asker, hasRole, type SessionRole, withoutRole } from "./session-roles.ts";

/** Who may write an event: people by their part in its session, every member of the workspace, or only admins. */
type Role = SessionRole | "member" | "admin";

/**
 * Role and ownership are separate demands and both must be met: a starter who names somebody
 * else's machine in `run_requested` is still refused. The payload type is a parameter so that
 * `role` and `owns` can read the fields of their own event.
 */
interface Right<Payload> {
  /** What somebody must be to do it. */
  role: Role | ((payload: Payload) => Role);
  /** What else it touches must be theirs. */
  owns?: Ownership<Payload>;
  /**
   * Who hands it in as something that happened elsewhere: people's machines, which also carry what
   * teammates share; that alone; or a sync with a tracker. Without it only procedures write it.
   */
  toldBy?: "machines" | "shares" | "trackers";
}

/**
 * Mapped over `EventType`, so a new event type does not compile until it has an entry, and an
 * entry's functions are checked against the payload of that very type.
 */
type Rights = { readonly [Type in EventType]: Right<PayloadOf<Type>> };

const told = <Payload>(
  role: Right<Payload>["role"],
  owns?: Ownership<Payload>,
): Right<Payload> => ({ role, owns, toldBy: "machines" });

/**
 * The role is fixed at `member`, which `needRight` takes as given, so whatever is to narrow such
 * an event must come in as `owns`.
 */
const shared = <Payload>(owns?: Ownership<Payload>): Right<Payload> => ({
  role: "member",
  owns,
  toldBy: "shares",
});

const MEMBER = { role: "member" } as const;
/**
 * Judged by `mayManage`, so in a local workspace it also lets through callers who are no admins.
 */
const ADMIN = { role: "admin" } as const;
const SYNCED = { role: "member", toldBy: "trackers" } as const;

/**
 * Who may do what the log tells of. Whatever writes an event asks here: `log.append` and, through
 * `append`, every procedure.
 */
const RIGHTS: Rights = {
  "git.commit.session_linked": told("starter"),

  "quillmere.session.created": told("starter", OWN_PARENT),
  "quillmere.session.ended": told("starter"),
  "quillmere.session.titled": told("starter"),
  "quillmere.session.named": told("participant"),
  "quillmere.session.repository_observed": told("starter"),
  "quillmere.session.forked": told("starter"),
  "quillmere.session.interrupted": told("steerer"),
  "quillmere.session.handed_off": told("starter"),
  "quillmere.session.capture_moved": told("starter"),
  "quillmere.session.local_workspace_moved": told("starter"),
  "quillmere.session.message_posted": told(({ origin, target }) => {
    // The origin is tested first: a message that did not come from the chat is the starter's to
    // tell, whatever its target.
    if (origin !== "chat") return "starter";
    // With origin `chat` and target `room` this asks for `reader`, so whoever can open the session
    // may write it; with another target it asks for `steerer`, since an agent works with its
    // person's rights.
    return target === "room" ? "reader" : "steerer";
  }),
  "quillmere.session.tool_input_restored": told("starter"),
  "quillmere.session.files_changed": told("starter"),
  "quillmere.session.capture_mode_changed": told("starter"),
  "quillmere.session.command_issued": told("steerer"),
  "quillmere.session.steering_enabled": told("starter"),
  "quillmere.session.steering_revoked": told("starter"),
  "quillmere.session.message_delivered": told("starter"),
  "quillmere.session.terminal_attached": told("starter"),
  "quillmere.session.terminal_detached": told("starter"),
  "quillmere.session.wendrel_started": told("starter"),
  "quillmere.session.run_requested": told("starter", OWN_MACHINE),
  "quillmere.session.run_declined": told("steerer"),
  "quillmere.session.run_started": told("starter"),
  "quillmere.session.run_queued": told("starter"),
  "quillmere.session.run_admitted": told("starter"),
  "quillmere.session.run_mode_changed": told("starter"),
  "quillmere.session.run_background": told("starter"),
  "quillmere.session.run_notice": told("starter"),
  "quillmere.session.run_ended": told("starter"),
  "quillmere.session.stop_requested": told("steerer"),
  "quillmere.session.permission_requested": told("starter"),
  "quillmere.session.permission_resolved": told("steerer"),
  "quillmere.session.visibility_set": told("sharer"),
  "quillmere.session.access_granted": told("sharer"),
  "quillmere.session.access_revoked": told("sharer"),
  "quillmere.session.sent_to_inbox": told("reader"),
  "quillmere.session.project_set": told("reader"),
  "quillmere.session.team_set": told("reader"),
  "quillmere.session.doc_attached": told("steerer"),
  // A doc that is deleted leaves every session, also those that its remover cannot open.
  "quillmere.session.doc_detached": told("member"),
  "quillmere.session.screenshot_added": told("starter"),
  "quillmere.session.preview_added": told("starter"),
  "quillmere.session.preview_removed": told("starter"),

  "quillmere.item.created": shared(OWN_ISSUE),
  "quillmere.item.updated": shared(OPEN_ISSUE),
  "quillmere.item.status_changed": shared(OPEN_ISSUE),
  "quillmere.item.assigned": shared(OPEN_ISSUE),
  "quillmere.item.prioritized": shared(OPEN_ISSUE),
  "quillmere.item.comment_posted": shared(OPEN_ISSUE),
  "quillmere.item.session_linked": { role: "reader", owns: OPEN_ISSUE, toldBy: "shares" },
  "quillmere.item.project_set": shared(OPEN_ISSUE),
  "quillmere.item.team_set": shared(OPEN_ISSUE),
  "quillmere.item.deleted": shared(OPEN_ISSUE),
  "quillmere.item.ref_allocated": shared(OPEN_ISSUE),
  // Issues go with the repository that brought them, also from those who cannot open them.
  "quillmere.item.share_changed": shared(),
  "quillmere.item.visibility_set": shared(OWN_ISSUE),
  "quillmere.item.access_granted": shared(OWN_ISSUE),
  "quillmere.item.sent_to_inbox": shared(OPEN_ISSUE),

  "quillmere.project.created": shared(),
  "quillmere.project.updated": shared(),
  "quillmere.project.archived": shared(),
  "quillmere.project.deleted": shared(),
  "quillmere.project.repository_linked": shared(),

  "quillmere.team.created": MEMBER,
  "quillmere.team.updated": MEMBER,
  "quillmere.team.member_added": MEMBER,
  "quillmere.team.member_removed": MEMBER,
  "quillmere.team.archived": MEMBER,
  "quillmere.team.deleted": MEMBER,
  "quillmere.team.policy_set": ADMIN,

  "quillmere.doc.created": MEMBER,
  "quillmere.doc.updated": MEMBER,
  "quillmere.doc.version_saved": MEMBER,
  "quillmere.doc.version_named": MEMBER,
  "quillmere.doc.archived": MEMBER,
  "quillmere.doc.deleted": MEMBER,
  "quillmere.doc.issue_linked": MEMBER,
  "quillmere.doc.session_linked": MEMBER,

  "quillmere.knowledge.doc_written": MEMBER,
  "quillmere.knowledge.corrected": MEMBER,
  "quillmere.knowledge.started": MEMBER,
  "quillmere.knowledge.ran": MEMBER,
  "quillmere.knowledge.failed": MEMBER,

  "quillmere.memory.remembered": told("reader", OWN_EARLIER_MEMORY),
  "quillmere.memory.curated": told("reader", OWN_CLAIM),
  "quillmere.memory.shareable_set": told("member", OWN_MEMORY),
  "quillmere.memory.published": told("member", OWN_MEMORY),
  "quillmere.memory.unpublished": told("member", OWN_MEMORY),
  "quillmere.memory.strategy_set": MEMBER,
  "quillmere.memory.rederivation_requested": MEMBER,
  "quillmere.memory.backfill_requested": MEMBER,
  "quillmere.memory.source_connected": MEMBER,
  "quillmere.memory.source_disconnected": ADMIN,
  "quillmere.memory.source_visibility_set": ADMIN,
  "quillmere.memory.source_access_granted": ADMIN,
  "quillmere.memory.imported": told("member", OWN_EARLIER_MEMORY),
  "quillmere.memory.import_retired": ADMIN,
  "quillmere.event.flagged": MEMBER,

  "quillmere.inbox.session_noticed": MEMBER,
  "quillmere.brief.line_struck": MEMBER,
  "quillmere.brief.handed": MEMBER,
  "quillmere.context.delivered": told("starter"),

  "quillmere.model.used": MEMBER,
  "quillmere.model.spend_limit_set": ADMIN,
  "quillmere.model.credential_stored": ADMIN,
  "quillmere.model.credential_removed": ADMIN,
  "quillmere.model.credential_rejected": MEMBER,
  "quillmere.model.source_set": ADMIN,

  "quillmere.workspace.named": MEMBER,
  "quillmere.workspace.renamed": ADMIN,
  "quillmere.workspace.issue_prefix_set": ADMIN,
  "quillmere.workspace.image_set": ADMIN,
  "quillmere.workspace.setup_step_skipped": MEMBER,
  "quillmere.workspace.setup_done": MEMBER,
  "quillmere.task.created": MEMBER,
  "quillmere.relation.changed": ADMIN,
  "quillmere.entity.remapped": shared(),

  "quillmere.person.agent_chosen": told("member", OWN_NAME),
  "quillmere.person.agents_reported": told("member", OWN_NAME),
  "quillmere.person.theme_chosen": told("member", OWN_NAME),
  "quillmere.person.client_version_reported": told("member", OWN_NAME),
  "quillmere.principal.merged": ADMIN,

  "quillmere.github.installation_connected": MEMBER,
  "quillmere.github.repository_connected": MEMBER,
  "quillmere.github.repository_removed": MEMBER,
  "quillmere.github.repository_added": MEMBER,
  "quillmere.github.repository_marked": MEMBER,
  "quillmere.github.repository_renamed": MEMBER,
  "quillmere.tracker.connection_created": SYNCED,
  "quillmere.tracker.connection_ended": MEMBER,
  "quillmere.tracker.issue_synced": SYNCED,
  "quillmere.tracker.project_synced": SYNCED,
  "quillmere.tracker.comment_synced": SYNCED,
  "quillmere.integration.synced": MEMBER,

  "quillmere.device.registered": { role: "member", owns: OWN_NAME },
  "quillmere.device.revoked": { role: "member", owns: OWN_DEVICE },
  "quillmere.relay.credential_created": ADMIN,
  "quillmere.relay.credential_revoked": ADMIN,
  "quillmere.relay.endpoint_set": ADMIN,
  "quillmere.git_share.imported": MEMBER,
  "quillmere.git_share.hinted": MEMBER,
  "quillmere.git_share.switched": MEMBER,
};

/** Whether an event of this type is taken as something that happened elsewhere, and from whom. */
export function toldBy(type: EventType): Right<never>["toldBy"] {
  // Undefined is a real answer: `team.created` gives it, while `item.updated` gives `shares` and
  // `session.ended` gives `machines`. `Right<never>` serves because the source has the same type
  // whatever the payload.
  return RIGHTS[type].toldBy;
}

/** Stops whoever may not do what the event says. */
export function needRight(
  asker: Pick<ReadContext, "sql" | "caller" | "workspace">,
  { type, payload, sessionId }: LoggedEvent,
): void {
  const role = roleFor(type, payload);
  if (role === "admin" && !mayManage(asker)) {
    throw new Refusal("FORBIDDEN", "Only an admin can change this.");
  }
  const isOfSession = role !== "admin" && role !== "member";
  // Without a session id there is no part to test, and only ownership is left to decide. A failed
  // `reader` gets not found instead of forbidden, so the answer does not tell that the session
  // exists.
  if (isOfSession && sessionId && !hasRole(asker, role, sessionId)) throw withoutRole(role);
  // Comes after the role, so when both fail the caller hears about the role. Admins are tested
  // here too: `OWN_DEVICE` makes an exception for them, `OWN_NAME` does not, so an admin cannot
  // choose a theme for somebody else.
  const refusal = foreignThingIn(asker, type, payload);
  if (refusal) throw new Refusal("FORBIDDEN", refusal);
}

/** What is on somebody's own computer is theirs, whoever leads their team. */
export function mayManage({ workspace, caller }: Pick<ReadContext, "workspace" | "caller">) {
  // Either half is enough: with `side` set to `local`, a caller whose `isAdmin` is false still
  // gets true; on another side `isAdmin` decides.
  return workspace.side === "local" || caller.isAdmin;
}

/** Whether all that an event touches besides its session is the asker's. */
export function isAmongOwn(asker: Asker, { type, payload }: LoggedEvent): boolean {
  // The role is not looked at, so true does not mean that the event may be written. An event type
  // with no `owns` gives true, and where ownership goes by `isMe`, an owner the store does not
  // know counts as the asker.
  return foreignThingIn(asker, type, payload) === undefined;
}

/**
 * `Type` ties the payload to its entry, so a role function only gets the payload it was written
 * for. A plain role such as that of `session.ended` comes back as it stands; `message_posted` has
 * its function called.
 */
function roleFor<Type extends EventType>(type: Type, payload: PayloadOf<Type>): Role {
  const { role }: Right<PayloadOf<Type>> = RIGHTS[type];
  return typeof role === "function" ? role(payload) : role;
}

/**
 * Gives the sentence to refuse with, or undefined when nothing stands in the way. For
 * `item.updated`, a stored issue that the asker may not see gives "You do not have access to this
 * issue."; an id with no row gives undefined, because `OPEN_ISSUE` looks for a hidden row and
 * finds none.
 */
function foreignThingIn<Type extends EventType>(
  asker: Asker,
  type: Type,
  payload: PayloadOf<Type>,
): string | undefined {
  const { owns }: Right<PayloadOf<Type>> = RIGHTS[type];
  // An event type with no `owns` ends in undefined too, the same answer as a check that holds.
  return owns && !owns.holds(asker, payload) ? owns.refusal : undefined;
}
