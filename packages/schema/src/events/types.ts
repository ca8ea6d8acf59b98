import type { z } from "zod";
import { WendrelStarted } from "../assistant.ts";
import * as briefs from "./briefs.ts";
import * as capture from "./capture.ts";
import * as commits from "./commits.ts";
import * as context from "./context.ts";
import * as devices from "./devices.ts";
import * as docs from "./docs.ts";
import type { EventEnvelope } from "./envelope.ts";
import * as gitShare from "./git-share.ts";
import * as github from "./github-connections.ts";
import * as inbox from "./inbox.ts";
import * as integrations from "./integrations.ts";
import * as items from "./items.ts";
import * as knowledge from "./knowledge.ts";
import * as memory from "./memory.ts";
import * as sources from "./memory-sources.ts";
import * as messages from "./messages.ts";
import * as models from "./models.ts";
import * as people from "./people.ts";
import * as previews from "./previews.ts";
import * as projects from "./projects.ts";
import * as runs from "./runs.ts";
import * as runtimes from "./runtimes.ts";
import * as screenshots from "./screenshots.ts";
import * as session from "./session.ts";
import * as moves from "./session-moves.ts";
import * as steering from "./steering.ts";
import * as teams from "./teams.ts";
import * as trackers from "./trackers.ts";
import * as visibility from "./visibility.ts";
import * as workspace from "./workspace.ts";

/** Every type of event in the log, with the record that its payload must pass. */
const PAYLOADS = {
  "git.commit.session_linked": commits.GitCommitSessionLinked,

  "quillmere.session.created": session.SessionCreatedPayload,
  "quillmere.session.ended": session.SessionEndedPayload,
  "quillmere.session.titled": session.SessionTitledPayload,
  "quillmere.session.named": session.SessionNamedPayload,
  "quillmere.session.repository_observed": session.SessionRepositoryObservedPayload,
  "quillmere.session.forked": session.SessionForkedPayload,
  "quillmere.session.interrupted": session.SessionInterruptedPayload,
  "quillmere.session.handed_off": moves.SessionHandedOffPayload,
  "quillmere.session.capture_moved": moves.CaptureMovedPayload,
  "quillmere.session.local_workspace_moved": moves.LocalWorkspaceMovedPayload,
  "quillmere.session.message_posted": messages.MessagePostedPayload,
  "quillmere.session.tool_input_restored": messages.ToolInputRestoredPayload,
  "quillmere.session.files_changed": capture.FilesChangedPayload,
  "quillmere.session.capture_mode_changed": capture.CaptureModeChangedPayload,
  "quillmere.session.command_issued": steering.SessionCommandPayload,
  "quillmere.session.steering_enabled": steering.SteeringEnabledPayload,
  "quillmere.session.steering_revoked": steering.SteeringRevokedPayload,
  "quillmere.session.message_delivered": steering.MessageDeliveredPayload,
  "quillmere.session.terminal_attached": steering.TerminalAttachedPayload,
  "quillmere.session.terminal_detached": steering.TerminalDetachedPayload,
  "quillmere.session.wendrel_started": WendrelStarted,
  "quillmere.session.run_requested": runtimes.RunRequestedPayload,
  "quillmere.session.run_declined": runtimes.RunDeclinedPayload,
  "quillmere.session.run_started": runs.RunStartedPayload,
  "quillmere.session.run_queued": runs.RunQueuedPayload,
  "quillmere.session.run_admitted": runs.RunAdmittedPayload,
  "quillmere.session.run_mode_changed": runs.RunModeChangedPayload,
  "quillmere.session.run_background": runs.RunBackgroundPayload,
  "quillmere.session.run_notice": runs.RunNoticePayload,
  "quillmere.session.run_ended": runs.RunEndedPayload,
  "quillmere.session.stop_requested": runtimes.StopRequestedPayload,
  "quillmere.session.permission_requested": runs.PermissionRequestedPayload,
  "quillmere.session.permission_resolved": runs.PermissionResolvedPayload,
  "quillmere.session.visibility_set": visibility.SessionVisibilitySet,
  "quillmere.session.access_granted": visibility.SessionAccessGranted,
  "quillmere.session.access_revoked": visibility.SessionAccessRevoked,
  "quillmere.session.sent_to_inbox": inbox.SessionSentToInbox,
  "quillmere.session.project_set": projects.SessionProjectSet,
  "quillmere.session.team_set": teams.SessionTeamSet,
  "quillmere.session.doc_attached": docs.SessionDocAttached,
  "quillmere.session.doc_detached": docs.SessionDocDetached,
  "quillmere.session.screenshot_added": screenshots.ScreenshotAdded,
  "quillmere.session.preview_added": previews.PreviewAdded,
  "quillmere.session.preview_removed": previews.PreviewRemoved,

  "quillmere.item.created": items.ItemCreated,
  "quillmere.item.updated": items.ItemUpdated,
  "quillmere.item.status_changed": items.ItemStatusChanged,
  "quillmere.item.assigned": items.ItemAssigned,
  "quillmere.item.prioritized": items.ItemPrioritized,
  "quillmere.item.comment_posted": items.ItemCommentPosted,
  "quillmere.item.session_linked": items.ItemSessionLinked,
  "quillmere.item.project_set": projects.ItemProjectSet,
  "quillmere.item.team_set": teams.ItemTeamSet,
  "quillmere.item.deleted": items.ItemRefRecord,
  "quillmere.item.ref_allocated": items.ItemRefAllocated,
  "quillmere.item.share_changed": items.ItemShareState,
  "quillmere.item.visibility_set": visibility.ItemVisibilitySet,
  "quillmere.item.access_granted": visibility.ItemAccessGranted,
  "quillmere.item.sent_to_inbox": inbox.ItemSentToInbox,

  "quillmere.project.created": projects.ProjectCreated,
  "quillmere.project.updated": projects.ProjectUpdated,
  "quillmere.project.archived": projects.ProjectArchived,
  "quillmere.project.deleted": projects.ProjectDeleted,
  "quillmere.project.repository_linked": projects.ProjectRepositoryLinked,

  "quillmere.team.created": teams.TeamCreated,
  "quillmere.team.updated": teams.TeamUpdated,
  "quillmere.team.member_added": teams.TeamMemberAdded,
  "quillmere.team.member_removed": teams.TeamMemberRemoved,
  "quillmere.team.archived": teams.TeamArchived,
  "quillmere.team.deleted": teams.TeamDeleted,
  "quillmere.team.policy_set": teams.TeamPolicySetPayload,

  "quillmere.doc.created": docs.DocCreated,
  "quillmere.doc.updated": docs.DocUpdated,
  "quillmere.doc.version_saved": docs.DocVersionSaved,
  "quillmere.doc.version_named": docs.DocVersionNamed,
  "quillmere.doc.archived": docs.DocArchived,
  "quillmere.doc.deleted": docs.DocDeleted,
  "quillmere.doc.issue_linked": docs.DocIssueLinked,
  "quillmere.doc.session_linked": docs.DocSessionLinked,

  "quillmere.knowledge.doc_written": knowledge.KnowledgeDocWritten,
  "quillmere.knowledge.corrected": knowledge.KnowledgeCorrected,
  "quillmere.knowledge.started": knowledge.KnowledgeStarted,
  "quillmere.knowledge.ran": knowledge.KnowledgeRan,
  "quillmere.knowledge.failed": knowledge.KnowledgeFailed,

  "quillmere.memory.remembered": memory.MemoryRememberedPayload,
  "quillmere.memory.curated": memory.MemoryCuratedPayload,
  "quillmere.memory.shareable_set": memory.MemoryShareablePayload,
  "quillmere.memory.published": memory.MemoryPublishedPayload,
  "quillmere.memory.unpublished": memory.MemoryUnpublishedPayload,
  "quillmere.memory.strategy_set": memory.StrategySlotSetPayload,
  "quillmere.memory.rederivation_requested": memory.RederivationRequestedPayload,
  "quillmere.memory.backfill_requested": memory.BackfillRequestedPayload,
  "quillmere.memory.source_connected": sources.MemorySourceConnected,
  "quillmere.memory.source_disconnected": sources.MemorySourceDisconnected,
  "quillmere.memory.source_visibility_set": visibility.MemorySourceVisibilitySet,
  "quillmere.memory.source_access_granted": visibility.MemorySourceAccessGranted,
  "quillmere.memory.imported": sources.MemoryImported,
  "quillmere.memory.import_retired": sources.MemoryImportRetired,
  "quillmere.event.flagged": memory.EventFlaggedPayload,

  "quillmere.inbox.session_noticed": inbox.InboxSessionNotice,
  "quillmere.brief.line_struck": briefs.BriefLineStruck,
  "quillmere.brief.handed": briefs.BriefHanded,
  "quillmere.context.delivered": context.ContextDelivered,

  "quillmere.model.used": models.ModelUsagePayload,
  "quillmere.model.spend_limit_set": models.ModelSpendLimitPayload,
  "quillmere.model.credential_stored": models.ModelCredentialStoredPayload,
  "quillmere.model.credential_removed": models.ModelCredentialRemovedPayload,
  "quillmere.model.credential_rejected": models.ModelCredentialRejectedPayload,
  "quillmere.model.source_set": models.ClaudeSourceSetPayload,

  "quillmere.workspace.named": workspace.WorkspaceNamePayload,
  "quillmere.workspace.renamed": workspace.WorkspaceRenamedPayload,
  "quillmere.workspace.issue_prefix_set": workspace.WorkspaceIssuePrefixPayload,
  "quillmere.workspace.image_set": workspace.WorkspaceImagePayload,
  "quillmere.workspace.setup_step_skipped": workspace.SetupStepSkippedPayload,
  "quillmere.workspace.setup_done": workspace.SetupDonePayload,
  "quillmere.task.created": workspace.TaskPayload,
  "quillmere.relation.changed": workspace.RelationTuplePayload,
  "quillmere.entity.remapped": integrations.EntityRemapped,

  "quillmere.person.agent_chosen": people.PersonAgentPayload,
  "quillmere.person.agents_reported": people.PersonAgentsPayload,
  "quillmere.person.theme_chosen": people.ThemeChosenPayload,
  "quillmere.person.client_version_reported": people.ClientVersionPayload,
  "quillmere.principal.merged": people.PrincipalMergedPayload,

  "quillmere.github.installation_connected": github.GitHubInstallationPayload,
  "quillmere.github.repository_connected": github.GitHubRepositoryConnectedPayload,
  "quillmere.github.repository_removed": github.GitHubRepositoryRemovedPayload,
  "quillmere.github.repository_added": github.GitHubRepositoryAddedPayload,
  "quillmere.github.repository_marked": github.GitHubRepositoryMarkedPayload,
  "quillmere.github.repository_renamed": github.GitHubRepositoryRenamedPayload,
  "quillmere.tracker.connection_created": trackers.TrackerConnectionCreatedPayload,
  "quillmere.tracker.connection_ended": trackers.TrackerConnectionEndedPayload,
  "quillmere.tracker.issue_synced": trackers.TrackerIssueSyncedPayload,
  "quillmere.tracker.project_synced": trackers.TrackerProjectSyncedPayload,
  "quillmere.tracker.comment_synced": trackers.TrackerCommentSyncedPayload,
  "quillmere.integration.synced": integrations.IntegrationSyncCursor,

  "quillmere.device.registered": devices.DeviceRegisteredPayload,
  "quillmere.device.revoked": devices.DeviceRevokedPayload,
  "quillmere.relay.credential_created": devices.RelayCredentialCreatedPayload,
  "quillmere.relay.credential_revoked": devices.RelayCredentialRevokedPayload,
  "quillmere.relay.endpoint_set": devices.RelayEndpointSetPayload,
  "quillmere.git_share.imported": gitShare.GitShareImported,
  "quillmere.git_share.hinted": gitShare.GitShareHint,
  "quillmere.git_share.switched": gitShare.GitShareSwitched,
} satisfies Record<string, z.ZodType>;

export type EventType = keyof typeof PAYLOADS;

export type PayloadOf<Type extends EventType> = z.infer<(typeof PAYLOADS)[Type]>;

/** An event whose payload passed the record of its type. */
export type LoggedEvent = {
  [Type in EventType]: Omit<EventEnvelope, "type" | "payload"> & {
    type: Type;
    payload: PayloadOf<Type>;
  };
}[EventType];

export const EVENT_TYPES = Object.keys(PAYLOADS).filter(isEventType);

export function isEventType(type: string): type is EventType {
  return Object.hasOwn(PAYLOADS, type);
}

/** The record of a type's payload, or nothing for a type that we do not know. */
export function payloadSchemaOf<Type extends EventType>(type: Type): (typeof PAYLOADS)[Type];
export function payloadSchemaOf(type: string): z.ZodType | undefined;
export function payloadSchemaOf(type: string): z.ZodType | undefined {
  return isEventType(type) ? PAYLOADS[type] : undefined;
}
