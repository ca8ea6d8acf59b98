import type { ModelUsageRow } from "@quillmere/schema/procedures/costs.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

const PICO = 1e12;

/** What each month's calls of a model came to, by whose key they ran on. */
export const modelUsage: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE model_usage (
      month TEXT NOT NULL,
      own_key INTEGER NOT NULL,
      provider TEXT NOT NULL,
      model TEXT NOT NULL,
      calls INTEGER NOT NULL,
      unpriced INTEGER NOT NULL,
      input INTEGER NOT NULL,
      cache_write INTEGER NOT NULL,
      cache_read INTEGER NOT NULL,
      output INTEGER NOT NULL,
      pico_usd INTEGER NOT NULL,
      PRIMARY KEY (month, own_key, provider, model)
    ) STRICT, WITHOUT ROWID;
  `,
  fold(sql, events) {
    for (const { type, payload, occurredAt } of events) {
      if (type !== "quillmere.model.used") continue;
      const { provider, model, ownKey, costPicoUsd } = payload;
      const { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens } = payload;
      sql.run`
        INSERT INTO model_usage
        VALUES (${occurredAt.slice(0, 7)}, ${ownKey ? 1 : 0}, ${provider}, ${model}, 1,
          ${costPicoUsd === 0 ? 1 : 0}, ${inputTokens}, ${cacheWriteTokens}, ${cacheReadTokens},
          ${outputTokens}, ${costPicoUsd})
        ON CONFLICT DO UPDATE SET calls = calls + 1, unpriced = unpriced + excluded.unpriced,
          input = input + excluded.input, cache_write = cache_write + excluded.cache_write,
          cache_read = cache_read + excluded.cache_read, output = output + excluded.output,
          pico_usd = pico_usd + excluded.pico_usd`;
    }
  },
};

interface Row extends Omit<ModelUsageRow, "usd"> {
  pico: number;
}

/** The models called in a month, the dearest first. */
export function modelUsageIn(sql: Sql, month: string, ownKey: boolean): ModelUsageRow[] {
  const rows = sql.all<Row>`
    SELECT provider, model, calls, unpriced AS unpricedCalls, input AS inputTokens,
      cache_write AS cacheWriteTokens, cache_read AS cacheReadTokens, output AS outputTokens,
      pico_usd AS pico
    FROM model_usage WHERE month = ${month} AND own_key = ${ownKey ? 1 : 0}
    ORDER BY pico_usd DESC, provider, model`;
  return rows.map(({ pico, ...row }) => ({ ...row, usd: pico / PICO }));
}
