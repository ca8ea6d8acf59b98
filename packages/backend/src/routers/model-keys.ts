/*
 * Reports which model keys a workspace has, and lets its managers add, remove and limit them. A
 * hosted workspace answers from its stored entries, any other from the one key that the
 * `modelKeys` port has in use. Changes go through the port first and are recorded as events
 * afterwards, so a refused change leaves no event behind.
 */
import { modelLabel } from "@quillmere/schema/models.ts";
import {
  LocalModelProvider,
  type ModelKeyInput,
  type ModelKeyStatus,
} from "@quillmere/schema/procedures/model-keys.ts";
import type { MainContext } from "../context.ts";
import { claudeSource, storedKeyEntry } from "../model/claude-source.ts";
import type { CloudCredential, ModelInUse, ModelKeys } from "../model/model-keys.ts";
import { noteSpend } from "../model/note-spend.ts";
import { hostedOnly, Refusal } from "../refusal.ts";
import { mayManage } from "../rights/event-rights.ts";
import type { Router } from "./router.ts";

export const modelKeysRouter: Router = {
  main: {
    "modelKeys.status": keyStatus,
    "modelKeys.add": addKey,
    "modelKeys.remove": removeKey,
  },
  writer: {
    "modelKeys.setPreference": (context, { claudeSource }) => {
      // Comes before the check of rights, so on a local workspace managers and others get the same
      // refusal.
      if (context.workspace.side === "local") throw hostedOnly();
      needManager(context);
      context.append("quillmere.model.source_set", { claudeSource });
      return null;
    },
    "modelKeys.setMemoryDailyLimit": (context, { usd }) => {
      // Throws for anybody who may not manage, so nothing is appended. Unlike the preference
      // above, the limit can be set on local workspaces too.
      needManager(context);
      context.append("quillmere.model.spend_limit_set", { usd });
      return null;
    },
  },
};

async function keyStatus(context: MainContext): Promise<ModelKeyStatus> {
  const { workspace, ports } = context;
  // Without this port `cloud` is undefined, and the three cloud flags below are all false.
  const cloud = ports.cloudRuns?.(workspace);
  const status = {
    hostedRuns: cloud !== undefined,
    platformWorkspace: cloud?.platformWorkspace ?? false,
    claudeCodeOnPlatformKey: cloud?.claudeCodeOnPlatformKey ?? false,
    canManage: mayManage(context),
  };
  if (workspace.side === "hosted") {
    // Without cloud support the fields for bedrock, vertex and foundry are left out altogether,
    // not shown as disconnected.
    const clouds = ports.modelKeys?.clouds;
    return {
      ...status,
      anthropic: storedKeyEntry(context, "anthropic"),
      openai: storedKeyEntry(context, "openai"),
      ...(clouds && {
        bedrock: storedKeyEntry(context, "bedrock"),
        vertex: storedKeyEntry(context, "vertex"),
        foundry: storedKeyEntry(context, "foundry"),
        bedrockSetup: clouds.bedrockSetup(workspace),
      }),
      claudeSource: claudeSource(context.sql),
    };
  }
  const inUse = await context.ports.modelKeys?.inUse();
  // With no port for keys only a disconnected "anthropic" entry is returned, without "openai" or
  // any spending.
  if (!inUse) return { ...status, anthropic: entryOf("anthropic", inUse) };
  const { key, notesModel, isBilled } = inUse;
  return {
    ...status,
    anthropic: entryOf("anthropic", inUse),
    openai: entryOf("openai", inUse),
    ...(key && { local: key }),
    ...(notesModel && { memoryModel: modelLabel(notesModel) }),
    memorySpend: { billed: isBilled, ...noteSpend(context) },
  };
}

/**
 * One key is in use at a time, so at most one provider is connected: with an "openai" key the
 * "anthropic" entry comes out empty.
 */
function entryOf(provider: LocalModelProvider, inUse: ModelInUse | undefined) {
  const isConnected = inUse?.key?.provider === provider;
  if (!isConnected) return { connected: false, hint: null, addedBy: null, addedAt: null };
  const { key, addedAt = null, rejected } = inUse;
  const hint = key?.hint ?? null;
  return {
    connected: true,
    hint,
    addedBy: null,
    addedAt,
    ...(rejected && { rejected: { status: rejected } }),
  };
}

async function addKey(context: MainContext, input: ModelKeyInput): Promise<{ hint: string }> {
  needManager(context);
  const { provider } = input;
  const keys = keysOf(context);
  // Plain keys and cloud credentials are stored by different methods. `clouds` may be absent, and
  // then `stored` is undefined and the input is refused.
  const stored = isKey(input)
    ? await keys.add(input.provider, input.key, context.workspace)
    : await keys.clouds?.add(input, context.workspace);
  if (!stored) throw new Refusal("BAD_REQUEST", NO_SUCH_CREDENTIALS);
  if ("refusal" in stored) throw new Refusal("BAD_REQUEST", stored.refusal);
  const { credentialRef, hint, replaced } = stored;
  // Only the reference and the hint go into the event, never the key itself.
  await context.append("quillmere.model.credential_stored", {
    provider,
    credentialRef,
    credentialHint: hint,
    replaced,
  });
  return { hint };
}

async function removeKey(
  context: MainContext,
  { provider }: Pick<ModelKeyInput, "provider">,
): Promise<null> {
  needManager(context);
  const keys = keysOf(context);
  const { key } = await keys.inUse();
  // A key from the environment is not held by the store, so removing it there could not unset it.
  // A key of another provider does not stop the removal.
  if (key?.source === "environment" && key.provider === provider) {
    const name = key.variable ?? "an environment variable";
    throw new Refusal(
      "PRECONDITION_FAILED",
      `This key is set by ${name}. Remove it there, then start Quillmere again.`,
    );
  }
  const removed = await keys.remove(provider, context.workspace);
  // Removing what was not there records nothing, and still returns null.
  if (removed) {
    await context.append("quillmere.model.credential_removed", { provider, ...removed });
  }
  return null;
}

const NO_SUCH_CREDENTIALS = "Only keys of Anthropic and OpenAI can be kept here.";

/**
 * Tells the compiler as well that what passes has a `key` field, which `addKey` reads.
 */
const isKey = (input: ModelKeyInput): input is Exclude<ModelKeyInput, CloudCredential> =>
  LocalModelProvider.options.some((known) => known === input.provider);

function keysOf({ ports }: MainContext): ModelKeys {
  if (ports.modelKeys) return ports.modelKeys;
  throw new Refusal("PRECONDITION_FAILED", "Model keys cannot be kept here.");
}

function needManager(context: Pick<MainContext, "workspace" | "caller">): void {
  if (mayManage(context)) return;
  throw new Refusal("FORBIDDEN", "Only an admin can change the workspace's model keys.");
}
