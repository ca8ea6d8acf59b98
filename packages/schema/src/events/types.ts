import type { z } from "zod";
import { WendrelStarted } from "../assistant.ts";
import { CaptureModeChangedPayload, FilesChangedPayload } from "./capture.ts";
import { GitCommitSessionLinked } from "./commits.ts";
import { MessagePostedPayload, ToolInputRestoredPayload } from "./messages.ts";
import {
  PermissionRequestedPayload,
  PermissionResolvedPayload,
  RunAdmittedPayload,
  RunBackgroundPayload,
  RunEndedPayload,
  RunModeChangedPayload,
  RunNoticePayload,
  RunQueuedPayload,
  RunStartedPayload,
} from "./runs.ts";
import { RunDeclinedPayload, RunRequestedPayload, StopRequestedPayload } from "./runtimes.ts";
import {
  SessionCreatedPayload,
  SessionEndedPayload,
  SessionForkedPayload,
  SessionInterruptedPayload,
  SessionNamedPayload,
  SessionRepositoryObservedPayload,
  SessionTitledPayload,
} from "./session.ts";
import {
  CaptureMovedPayload,
  LocalWorkspaceMovedPayload,
  SessionHandedOffPayload,
} from "./session-moves.ts";
import {
  MessageDeliveredPayload,
  SessionCommandPayload,
  SteeringEnabledPayload,
  SteeringRevokedPayload,
  TerminalAttachedPayload,
  TerminalDetachedPayload,
} from "./steering.ts";

/** Every type of event in the log, with the record that its payload must pass. */
const PAYLOADS = {
  "git.commit.session_linked": GitCommitSessionLinked,

  "quillmere.session.created": SessionCreatedPayload,
  "quillmere.session.ended": SessionEndedPayload,
  "quillmere.session.titled": SessionTitledPayload,
  "quillmere.session.named": SessionNamedPayload,
  "quillmere.session.repository_observed": SessionRepositoryObservedPayload,
  "quillmere.session.forked": SessionForkedPayload,
  "quillmere.session.interrupted": SessionInterruptedPayload,
  "quillmere.session.handed_off": SessionHandedOffPayload,
  "quillmere.session.capture_moved": CaptureMovedPayload,
  "quillmere.session.local_workspace_moved": LocalWorkspaceMovedPayload,
  "quillmere.session.message_posted": MessagePostedPayload,
  "quillmere.session.tool_input_restored": ToolInputRestoredPayload,
  "quillmere.session.files_changed": FilesChangedPayload,
  "quillmere.session.capture_mode_changed": CaptureModeChangedPayload,
  "quillmere.session.command_issued": SessionCommandPayload,
  "quillmere.session.steering_enabled": SteeringEnabledPayload,
  "quillmere.session.steering_revoked": SteeringRevokedPayload,
  "quillmere.session.message_delivered": MessageDeliveredPayload,
  "quillmere.session.terminal_attached": TerminalAttachedPayload,
  "quillmere.session.terminal_detached": TerminalDetachedPayload,
  "quillmere.session.wendrel_started": WendrelStarted,

  "quillmere.session.run_requested": RunRequestedPayload,
  "quillmere.session.run_declined": RunDeclinedPayload,
  "quillmere.session.run_queued": RunQueuedPayload,
  "quillmere.session.run_admitted": RunAdmittedPayload,
  "quillmere.session.run_started": RunStartedPayload,
  "quillmere.session.run_mode_changed": RunModeChangedPayload,
  "quillmere.session.run_background": RunBackgroundPayload,
  "quillmere.session.run_notice": RunNoticePayload,
  "quillmere.session.run_ended": RunEndedPayload,
  "quillmere.session.stop_requested": StopRequestedPayload,
  "quillmere.session.permission_requested": PermissionRequestedPayload,
  "quillmere.session.permission_resolved": PermissionResolvedPayload,
} satisfies Record<string, z.ZodType>;

export type EventType = keyof typeof PAYLOADS;

export type PayloadOf<Type extends EventType> = z.infer<(typeof PAYLOADS)[Type]>;

export function isEventType(type: string): type is EventType {
  return Object.hasOwn(PAYLOADS, type);
}

/** The record of a type's payload, or nothing for a type that we do not know. */
export function payloadSchemaOf<Type extends EventType>(type: Type): (typeof PAYLOADS)[Type];
export function payloadSchemaOf(type: string): z.ZodType | undefined;
export function payloadSchemaOf(type: string): z.ZodType | undefined {
  return isEventType(type) ? PAYLOADS[type] : undefined;
}
