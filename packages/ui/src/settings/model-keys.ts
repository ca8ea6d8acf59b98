import {
  ClaudeProvider,
  type ClaudeSourcePreference,
  ModelCredentialProvider,
} from "@quillmere/schema/events/models.ts";
import type { ModelKeyEntry, ModelKeyStatus } from "@quillmere/schema/procedures/model-keys.ts";
import { timeAgo } from "../format/time.tsx";
import { MODEL_PROVIDERS } from "./model-providers.ts";

const NO_ENTRY: ModelKeyEntry = { connected: false, hint: null, addedBy: null, addedAt: null };

/** What is shown while nobody can say which keys there are. */
export const MODEL_KEY_UNREADABLE: ModelKeyStatus = {
  hostedRuns: false,
  platformWorkspace: false,
  claudeCodeOnPlatformKey: false,
  anthropic: NO_ENTRY,
};

export const entryOf = (status: ModelKeyStatus, provider: ModelCredentialProvider): ModelKeyEntry =>
  status[provider] ?? NO_ENTRY;

/** The providers with a card: Anthropic, and whatever else the backend tells of. */
export const providersIn = (status: ModelKeyStatus): ModelCredentialProvider[] =>
  ModelCredentialProvider.options.filter((provider) => status[provider]);

/** The workspace's own credentials that Claude can run on. */
const ownClaude = (status: ModelKeyStatus): ClaudeProvider[] =>
  ClaudeProvider.options.filter((provider) => entryOf(status, provider).connected);

const effectiveSource = (status: ModelKeyStatus): ClaudeSourcePreference =>
  status.claudeSource?.effective ?? ownClaude(status)[0] ?? "platform";

/** What "Claude runs on" offers. */
export const claudeSourceOptions = (
  status: ModelKeyStatus,
): { value: ClaudeSourcePreference; label: string }[] => [
  { value: "platform", label: "Quillmere's key (the Quillmere agent and OpenCode)" },
  ...ownClaude(status).map((provider) => ({
    value: provider,
    label: `Your ${MODEL_PROVIDERS[provider].label} credential`,
  })),
];

/** A choice whose credential is gone counts no more. */
export function selectedClaudeSource(status: ModelKeyStatus): ClaudeSourcePreference {
  const preference = status.claudeSource?.preference;
  const isOffered = claudeSourceOptions(status).some(({ value }) => value === preference);
  return (isOffered && preference) || effectiveSource(status);
}

/** Who pays for the model use of cloud sessions. It stands before any field. */
export function whoIsBilled(status: ModelKeyStatus): string {
  const source = effectiveSource(status);
  if (source !== "platform") {
    const { label, billedBy } = MODEL_PROVIDERS[source];
    return `Claude in this workspace's cloud sessions runs on your ${label} credential, so ${billedBy} your account for it.${codexBill(status)}`;
  }
  if (status.platformWorkspace) {
    return "This is Quillmere's own workspace, so cloud sessions here run on Quillmere's keys, Claude Code included. A credential added here is used instead, and billed to its owner.";
  }
  if (ownClaude(status).length > 0) {
    return `This workspace's Claude runs are set to Quillmere's key, at no model cost to you. Claude Code still runs on your own credential, billed to you.${codexBill(status)}`;
  }
  return `Cloud sessions in this workspace run on Quillmere's model keys, at no model cost to you. Add your own credential and your provider bills your account for this workspace's cloud sessions instead.${codexBill(status)}`;
}

function codexBill({ openai }: ModelKeyStatus): string {
  if (!openai) return "";
  return openai.connected
    ? " Codex runs on your OpenAI key, so OpenAI bills your account for it."
    : " Codex runs on Quillmere's OpenAI key.";
}

/** Claude Code's terms let nobody else pay for it; undefined where that makes no difference. */
export function claudeCodeSentence(status: ModelKeyStatus): string | undefined {
  if (status.platformWorkspace || status.claudeCodeOnPlatformKey) return undefined;
  return ownClaude(status).length > 0
    ? "Claude Code can run in the cloud in this workspace, on your own credential."
    : "Claude Code needs your own key or Claude credential to run in the cloud: its terms do not let Quillmere pay for its usage on your behalf. The Quillmere agent, built on the Claude Agent SDK, runs on Quillmere's key without one.";
}

export const addedSentence = ({ addedBy, addedAt }: ModelKeyEntry, now: number): string =>
  `Added by ${addedBy?.name ?? "someone"}${addedAt ? `, ${timeAgo(addedAt, now)}` : ""}`;

export const rejectedSentence = (
  provider: ModelCredentialProvider,
  { connected, rejected }: ModelKeyEntry,
): string | undefined =>
  connected && rejected
    ? `${MODEL_PROVIDERS[provider].label} refused this credential on a cloud session (it answered ${rejected.status}). Sessions that use it fail until you replace it or fix its access.`
    : undefined;

/** Where the sessions go that ran on it. `status` is from before. */
export function removedSentence(status: ModelKeyStatus, provider: ModelCredentialProvider): string {
  if (provider === "openai") {
    return "Removed. Codex in cloud sessions is back on Quillmere's OpenAI key.";
  }
  const next = ownClaude(status).find((other) => other !== provider);
  return next
    ? `Removed. Claude runs move to your ${MODEL_PROVIDERS[next].label} credential.`
    : "Removed. Cloud sessions here are back on Quillmere's key.";
}
