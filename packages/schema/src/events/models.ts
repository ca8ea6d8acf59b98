import { z } from "zod";
import { count, filled, inWorkspace } from "./fields.ts";

/** One call of a model. */
export const ModelUsagePayload = z.object({
  ...inWorkspace,
  requestId: z.guid(),
  provider: z.string().min(1).max(64),
  model: z.string().min(1).max(128),
  inputTokens: count,
  outputTokens: count,
  cacheReadTokens: count,
  cacheWriteTokens: count,
  /** In millionths of a millionth of a US dollar. */
  costPicoUsd: count,
  estimated: z.boolean(),
  /** The workspace's own credential paid for it. */
  ownKey: z.boolean().optional(),
});
export type ModelUsagePayload = z.infer<typeof ModelUsagePayload>;

/** What memory may spend on a workspace's own key in a day. */
export const ModelSpendLimitPayload = z.object({
  ...inWorkspace,
  usd: z.number().min(0).max(1000),
});
export type ModelSpendLimitPayload = z.infer<typeof ModelSpendLimitPayload>;

/** Where a workspace may bring a credential of its own. */
export const ModelCredentialProvider = z.enum([
  "anthropic",
  "openai",
  "bedrock",
  "vertex",
  "foundry",
]);
export type ModelCredentialProvider = z.infer<typeof ModelCredentialProvider>;

export const ClaudeProvider = ModelCredentialProvider.exclude(["openai"]);
export type ClaudeProvider = z.infer<typeof ClaudeProvider>;

/** Where a workspace's Claude runs go. "platform" is our own key. */
export const ClaudeSourcePreference = z.enum([...ClaudeProvider.options, "platform"]);
export type ClaudeSourcePreference = z.infer<typeof ClaudeSourcePreference>;

export const ClaudeSourceSetPayload = z.object({
  ...inWorkspace,
  claudeSource: ClaudeSourcePreference,
});
export type ClaudeSourceSetPayload = z.infer<typeof ClaudeSourceSetPayload>;

/** The log holds a handle into the credential store and a masked tail, never the credential. */
const credential = {
  ...inWorkspace,
  provider: ModelCredentialProvider,
  credentialRef: filled,
};

export const ModelCredentialStoredPayload = z.object({
  ...credential,
  credentialHint: filled,
  /** There was one before. */
  replaced: z.boolean().optional(),
});
export type ModelCredentialStoredPayload = z.infer<typeof ModelCredentialStoredPayload>;

export const ModelCredentialRemovedPayload = z.object(credential);
export type ModelCredentialRemovedPayload = z.infer<typeof ModelCredentialRemovedPayload>;

export const ModelCredentialRejectedPayload = z.object({
  ...credential,
  credentialHint: filled,
  /** The HTTP status of the provider's refusal. */
  status: z.int().min(400).max(599),
});
export type ModelCredentialRejectedPayload = z.infer<typeof ModelCredentialRejectedPayload>;
