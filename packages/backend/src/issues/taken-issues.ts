import { issuePublisher } from "@quillmere/api-client/team-principal.ts";
import { eventSubject } from "@quillmere/schema/events/subject.ts";
import type { LoggedEvent } from "@quillmere/schema/events/types.ts";
import type {
  IssueShareImport,
  IssueShareImportResult,
  IssueShareRetire,
} from "@quillmere/schema/issue-share.ts";
import type { WriteContext } from "../context.ts";
import { isOpenToEveryone } from "../read-models/access.ts";
import { type ItemShare, itemState, sharesIn } from "../read-models/items.ts";
import { sharedSubjectOf } from "../read-models/own-issue-events.ts";
import { localOnly } from "../refusal.ts";
import { appendEvents } from "../store/append.ts";
import { checkedEvent } from "../store/checked-event.ts";
import type { Sql } from "../store/sql.ts";

/**
 * Takes in what a teammate did to issues, as their git tells it, and shows the issues that it holds
 * now. Telling it again adds nothing.
 */
export function takeIssues(context: WriteContext, share: IssueShareImport): IssueShareImportResult {
  const { sql, workspace, now } = context;
  if (workspace.side === "hosted") throw localOnly();
  const speaker = speakerOf(context, share);
  const refused: IssueShareImportResult["refused"] = [];
  const accepted: LoggedEvent[] = [];
  for (const given of share.events) {
    const checked = checkedEvent(speaker.told(given), workspace, now);
    const reason = "event" in checked ? whyNot(context, checked.event, speaker) : checked.reason;
    if ("event" in checked && !reason) accepted.push(checked.event);
    else refused.push({ id: idIn(given), reason: reason ?? "The event is not readable." });
  }
  const added = appendEvents(sql, accepted, "git");

  const { repo, owner } = share;
  const before = new Set(sharesIn(sql, repo, owner).map(({ item_id }) => item_id));
  // Several accounts of one computer share one list: whoever made an issue, it stays as long as the list has it.
  const theirs = share.items.filter(
    (itemId) => before.has(itemId) || speaker.ids.has(itemState(sql, itemId)?.creatorId ?? ""),
  );
  const shown = theirs.filter((itemId) => !before.has(itemId));
  for (const itemId of shown) {
    context.append("quillmere.item.share_changed", { itemId, owner, repo, shared: true });
  }
  const held = new Set(theirs);
  const retired = takeBack(context, sharesIn(sql, repo, owner), held, "unpublished");
  return {
    inserted: added.length,
    duplicate: accepted.length - added.length,
    refused,
    shown,
    retired,
  };
}

/** Hides issues of teammates that a repository does not bring any more. */
export function retireIssues(
  context: WriteContext,
  { repo, owner, reason, keep }: IssueShareRetire,
): { retired: string[] } {
  const shares = sharesIn(context.sql, repo, owner);
  return { retired: takeBack(context, shares, new Set(keep), reason) };
}

function takeBack(
  context: WriteContext,
  shares: readonly ItemShare[],
  kept: ReadonlySet<string>,
  reason: IssueShareRetire["reason"],
): string[] {
  const gone = shares.filter(({ item_id }) => !kept.has(item_id));
  for (const { item_id: itemId, owner, repo } of gone) {
    context.append("quillmere.item.share_changed", { itemId, owner, repo, shared: false, reason });
  }
  return gone.map(({ item_id }) => item_id);
}

/** Who may have acted: one teammate, under the ids that they have, and their agents. */
interface Speaker {
  ids: ReadonlySet<string>;
  /** What they tell, with the reader and themselves under the ids that they have in this store. */
  told(event: unknown): unknown;
}

/** What a share says of people is a claim: it names its publisher, and never the reader. */
function speakerOf({ workspace, caller }: WriteContext, share: IssueShareImport): Speaker {
  const { owner, principals, team } = share;
  const members = new Set(workspace.members.map(({ principalId }) => principalId));
  const agents = principals.filter(({ kind }) => kind === "agent").map(({ id }) => id);
  const claimed = issuePublisher(share);
  const ids = new Set([owner, ...agents].filter((id) => !members.has(id)));
  if (claimed) ids.add(claimed);
  const { principalId, formerIds = [], teamId = principalId } = caller;
  for (const own of [principalId, teamId, ...formerIds]) ids.delete(own);
  const idsHere = new Map([[teamId, principalId]]);
  if (team && claimed && members.has(claimed) && ids.has(claimed)) idsHere.set(owner, claimed);
  return {
    ids,
    told: (event) => JSON.parse(JSON.stringify(event), (_, value) => idsHere.get(value) ?? value),
  };
}

/** Why an event is not taken. Nobody makes somebody else's issue anew, or reaches a restricted one. */
function whyNot({ sql }: WriteContext, event: LoggedEvent, { ids }: Speaker): string | undefined {
  if (!sharedSubjectOf(event)) return "Only what happens to issues and projects is shared.";
  if (!ids.has(event.actor.id)) return "This event is not the teammate's own.";
  const { itemId } = eventSubject(event);
  if (!itemId) return undefined;
  const creatorId = itemState(sql, itemId)?.creatorId;
  if (event.type === "quillmere.item.created" && creatorId && !ids.has(creatorId)) {
    return "Somebody else made this issue.";
  }
  return isRestricted(sql, itemId) ? "This issue is not shared." : undefined;
}

function isRestricted(sql: Sql, itemId: string): boolean {
  const row = sql.get<{ open_to: string }>`SELECT open_to FROM items WHERE item_id = ${itemId}`;
  return row !== undefined && !isOpenToEveryone(row.open_to);
}

function idIn(event: unknown): string | null {
  const { id }: Record<string, unknown> = Object(event);
  return typeof id === "string" ? id : null;
}
