import { claude, type ModelPrice, modelPriceOf } from "@quillmere/schema/models.ts";
import type { Tokens } from "./model-service.ts";

/** Other makers' models that work for a person here, at their list prices: the day has a limit. */
const OTHER_PRICES: ReadonlyMap<string, ModelPrice> = new Map([
  ["gpt-6-luna", claude(0.1, 0.5)],
  ["gpt-6.1-terra", claude(1, 5, 0.05)],
  ["gpt-6.1-sol", claude(2, 10, 0.05)],
]);

/** Prices are for a million tokens. A model of one's own has none, and costs nothing here. */
export function costPicoUsd(model: string, tokens: Tokens): number {
  const price = modelPriceOf(model) ?? OTHER_PRICES.get(model);
  if (!price) return 0;
  const dollars =
    tokens.inputTokens * price.input +
    tokens.outputTokens * price.output +
    tokens.cacheReadTokens * price.cacheRead +
    tokens.cacheWriteTokens * price.cacheWrite5m;
  return Math.round(dollars * 1_000_000);
}
