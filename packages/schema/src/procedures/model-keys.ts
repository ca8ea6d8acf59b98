import { z } from "zod";
import { ClaudeSourcePreference, ModelCredentialProvider } from "../events/models.ts";
import { harmlessTwice, mutation, NoInput, query, typedText } from "./procedure.ts";

/** Whose key a person may give a computer. */
export const LocalModelProvider = z.enum(["anthropic", "openai"]);
export type LocalModelProvider = z.infer<typeof LocalModelProvider>;

/** The model key that a computer uses now. */
export interface LocalModelKey {
  /** "endpoint": a model of one's own, which takes no key. */
  provider: LocalModelProvider | "endpoint";
  /** The last four characters. */
  hint: string | null;
  source: "settings" | "environment";
  /** The variable that names it. */
  variable?: string;
}

/** What notes on sessions cost. */
export interface MemorySpend {
  /** Whether the person pays for each call. */
  billed: boolean;
  todayUsd: number;
  monthUsd: number;
  /** For one day. */
  limitUsd: number;
  /** Today's limit is reached. */
  paused: boolean;
}

export interface ModelKeyEntry {
  connected: boolean;
  hint: string | null;
  addedBy: { name?: string } | null;
  addedAt: string | null;
  /** The provider's last answer to this key. */
  rejected?: { status: number };
}

type OtherProvider = Exclude<ModelCredentialProvider, "anthropic">;

export interface ModelKeyStatus extends Partial<Record<OtherProvider, ModelKeyEntry>> {
  anthropic: ModelKeyEntry;
  /** Of a hosted workspace: whose key Claude runs on, and what its admin chose. */
  claudeSource?: { effective: ClaudeSourcePreference; preference: ClaudeSourcePreference | null };
  /** What the trust policy of a Bedrock role has to name. */
  bedrockSetup?: { trustPrincipal?: string; externalId: string };
  hostedRuns: boolean;
  platformWorkspace: boolean;
  claudeCodeOnPlatformKey: boolean;
  canManage?: boolean;
  local?: LocalModelKey;
  memorySpend?: MemorySpend;
  /** The model that writes notes. */
  memoryModel?: string;
}

const key = typedText(500, "The key");
const region = typedText(60, "The region");

/** A credential as its provider hands it out. Local takes keys alone. */
export const ModelKeyInput = z.discriminatedUnion("provider", [
  z.object({ provider: LocalModelProvider, key }),
  z.object({ provider: z.literal("bedrock"), roleArn: typedText(200, "The role"), region }),
  z.object({
    provider: z.literal("vertex"),
    serviceAccountJson: typedText(20_000, "The service account key"),
    projectId: typedText(100, "The project").optional(),
    region,
  }),
  z.object({ provider: z.literal("foundry"), endpoint: typedText(500, "The endpoint"), key }),
]);
export type ModelKeyInput = z.infer<typeof ModelKeyInput>;

export const modelKeyProcedures = {
  "modelKeys.status": query(NoInput).answers<ModelKeyStatus>(),
  /** Kept once the provider has taken it. Only its last four characters come back. */
  "modelKeys.add": harmlessTwice(mutation(ModelKeyInput).answers<{ hint: string }>()),
  "modelKeys.remove": harmlessTwice(
    mutation(z.object({ provider: ModelCredentialProvider })).answers<null>(),
  ),
  "modelKeys.setPreference": mutation(
    z.object({ claudeSource: ClaudeSourcePreference }),
  ).answers<null>(),
  "modelKeys.setMemoryDailyLimit": mutation(
    z.object({ usd: z.number().min(0).max(1000) }),
  ).answers<null>(),
};
