import { z } from "zod";
import { CaptureHarness } from "../agent-launch.ts";
import { count, filled, inWorkspace } from "./fields.ts";

const ofPerson = { principalId: z.guid() };

/** The agent that a person chose. */
export const PersonAgentPayload = z.object({ ...ofPerson, agent: CaptureHarness });
export type PersonAgentPayload = z.infer<typeof PersonAgentPayload>;

/** The agents that a person uses, each with its number of sessions. */
export const PersonAgentsPayload = z.object({
  ...ofPerson,
  agents: z.array(z.object({ agent: CaptureHarness, sessions: count })).max(16),
});
export type PersonAgentsPayload = z.infer<typeof PersonAgentsPayload>;

export const ThemeChoice = z.enum(["system", "light", "dark"]);
export type ThemeChoice = z.infer<typeof ThemeChoice>;

export const ThemeChosenPayload = z.object({ ...ofPerson, theme: ThemeChoice });
export type ThemeChosenPayload = z.infer<typeof ThemeChosenPayload>;

export const ClientVersionPayload = z.object({
  ...inWorkspace,
  ...ofPerson,
  clientVersion: z.string().max(64).nullable(),
});
export type ClientVersionPayload = z.infer<typeof ClientVersionPayload>;

/** All that `fromPrincipalId` ever did is `intoPrincipalId`'s now. */
export const PrincipalMergedPayload = z
  .object({ fromPrincipalId: z.guid(), intoPrincipalId: z.guid(), reason: filled.optional() })
  .refine((merge) => merge.fromPrincipalId !== merge.intoPrincipalId, {
    error: "a principal cannot be merged into itself",
  });
export type PrincipalMergedPayload = z.infer<typeof PrincipalMergedPayload>;
