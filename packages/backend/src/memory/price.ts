import { modelPriceOf } from "@quillmere/schema/models.ts";
import type { MemoryModel } from "@quillmere/schema/procedures/machine/notes.ts";
import type { MainContext } from "../context.ts";
import { modelOf } from "../model/claude-source.ts";
import type { Sql } from "../store/sql.ts";
import { VERSION_KEYS, type VersionKey } from "./versions.ts";

/** What a model reads of a session of some length. */
const TOKENS_OF_SESSION = 30_000;
/** The newest sessions tell what the next ones cost. */
const MEASURED = 200;
const PICO = 1e12;

export async function memoryModel(context: MainContext): Promise<MemoryModel> {
  const { isThere, listed } = await writerOf(context);
  const measured = VERSION_KEYS.map((version) => measuredUsd(context.sql, version));
  const [summary = listed, detailed = listed] = listed === 0 ? [0, 0] : measured;
  return {
    isThere,
    prices: { "summary@1": summary, "detailed@1": detailed },
    isMeasured: measured.some((price) => price !== undefined),
  };
}

async function writerOf(context: MainContext): Promise<{ isThere: boolean; listed: number }> {
  const { workspace, ports } = context;
  if (workspace.side === "local") {
    const inUse = await ports.modelKeys?.inUse();
    return { isThere: inUse?.writesNotes ?? false, listed: inUse?.usdPerNote ?? 0 };
  }
  const name = await modelOf(context)?.name();
  const listed = ((modelPriceOf(name ?? "")?.input ?? 0) * TOKENS_OF_SESSION) / 1e6;
  return { isThere: name !== undefined, listed };
}

function measuredUsd(sql: Sql, version: VersionKey): number | undefined {
  const row = sql.get<{ pico: number | null }>`
    SELECT avg(cost_pico_usd) AS pico FROM (
      SELECT cost_pico_usd FROM model_uses WHERE purpose = 'notes' AND version = ${version}
      ORDER BY used_at DESC LIMIT ${MEASURED})`;
  return row?.pico == null ? undefined : row.pico / PICO;
}

/** In US dollars for one session, which each of the versions reads. */
export function priceOf({ prices }: MemoryModel, ...versions: (VersionKey | null)[]): number {
  return versions.reduce((sum, version) => sum + ((version && prices[version]) || 0), 0);
}
