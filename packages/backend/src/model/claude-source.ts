import {
  ClaudeProvider,
  type ClaudeSourcePreference,
  type ModelCredentialProvider,
} from "@quillmere/schema/events/models.ts";
import type { ModelKeyEntry, ModelKeyStatus } from "@quillmere/schema/procedures/model-keys.ts";
import type { MainContext } from "../context.ts";
import { namesIn } from "../read-models/names.ts";
import { settingOf } from "../read-models/settings.ts";
import type { Sql } from "../store/sql.ts";
import type { ModelPort } from "./model-port.ts";

interface StoredKey {
  hint: string;
  addedBy: string;
}

/** The language models that answer for the caller's workspace. */
export function modelOf(
  context: Pick<MainContext, "sql" | "workspace" | "ports">,
): ModelPort | undefined {
  const { sql, workspace, ports } = context;
  const isHosted = workspace.side === "hosted";
  return ports.model?.(workspace, isHosted ? claudeSource(sql).effective : undefined);
}

/** Whose key Claude runs on: as chosen, while there is that key, else on the first of the workspace's own. */
export function claudeSource(sql: Sql): NonNullable<ModelKeyStatus["claudeSource"]> {
  const preference = settingOf<ClaudeSourcePreference>(sql, "claude-source")?.value ?? null;
  const own = ClaudeProvider.options.filter((provider) => storedKey(sql, provider));
  const isThere = preference === "platform" || own.some((provider) => provider === preference);
  return { effective: (isThere && preference) || own[0] || "platform", preference };
}

/** What a hosted workspace tells of one of its keys. */
export function storedKeyEntry(
  context: Pick<MainContext, "sql" | "workspace" | "caller">,
  provider: ModelCredentialProvider,
): ModelKeyEntry {
  const key = storedKey(context.sql, provider);
  if (!key) return { connected: false, hint: null, addedBy: null, addedAt: null };
  const name = namesIn(context).get(key.value.addedBy);
  const { hint } = key.value;
  const refused = settingOf<{ hint: string; status: number }>(
    context.sql,
    `model-key-rejected:${provider}`,
  );
  // What a provider refused before another key came says nothing of that one.
  const isRejected = refused && refused.value.hint === hint && refused.setAt >= key.setAt;
  return {
    connected: true,
    hint,
    addedBy: { name },
    addedAt: key.setAt,
    ...(isRejected && { rejected: { status: refused.value.status } }),
  };
}

function storedKey(sql: Sql, provider: ModelCredentialProvider) {
  const setting = settingOf<StoredKey | null>(sql, `model-key:${provider}`);
  return setting?.value ? { ...setting, value: setting.value } : undefined;
}
