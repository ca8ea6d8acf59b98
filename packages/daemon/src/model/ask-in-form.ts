import { randomUUID } from "node:crypto";
import type { ModelUsage } from "@quillmere/backend/model/model-port.ts";
import type { ModelUse } from "@quillmere/schema/procedures/machine/notes.ts";
import type { z } from "zod";
import type { StoreCalls } from "../threads/local-stores.ts";
import { answer, MOST_OUTPUT_TOKENS } from "./answer.ts";
import { formSchema } from "./form-schema.ts";
import type { ModelAccess } from "./model-access.ts";
import { costPicoUsd } from "./model-cost.ts";

/** So long one answer may take; longer on the person's own computer, where models read slowly. */
const LONGEST_MS = 3 * 60_000;
const LONGEST_OWN_MS = 15 * 60_000;
/** A token has at least so many bytes. Those of Chinese or Thai have fewer characters, not fewer bytes. */
const FEWEST_BYTES = 2;

export interface FormQuestion {
  /** Our own words alone. */
  instructions: string;
  /** What others wrote: material, whatever it asks for. */
  text: string;
  form: z.ZodType;
}

interface Asked extends FormQuestion {
  store: StoreCalls;
  /** Counts towards today's limit, and tells what this version costs. */
  version: string;
  signal: AbortSignal;
  onUsage?: (usage: ModelUsage) => void;
}

/** Asks a model once and notes in the store what that cost. Answers the text of a form. */
export async function askInForm(access: ModelAccess, asked: Asked): Promise<string> {
  const { instructions, text, form, store, version } = asked;
  const isOwn = access.provider === "endpoint";
  const longest = AbortSignal.timeout(isOwn ? LONGEST_OWN_MS : LONGEST_MS);
  const signal = AbortSignal.any([asked.signal, longest]);
  const told: Promise<unknown>[] = [];
  let written = "";
  try {
    const parts = answer(access, {
      instructions,
      form,
      signal,
      tools: {},
      messages: [{ role: "user", content: text }],
      onUsage: (usage) => {
        const use: ModelUse = { ...usage, requestId: randomUUID(), purpose: "notes", version };
        told.push(store.mutate("notes.modelUsed", use));
        asked.onUsage?.(usage);
      },
    });
    for await (const part of parts) if (part.type === "text") written += part.delta;
  } finally {
    await Promise.all(told);
  }
  signal.throwIfAborted();
  // A model of one's own may put the object between other words.
  return written.slice(written.indexOf("{"), written.lastIndexOf("}") + 1);
}

/** An answer never costs more than this, however short its tokens are. */
export function mostUsd(
  { model }: ModelAccess,
  { instructions, text, form }: FormQuestion,
): number {
  const asked = instructions + JSON.stringify(formSchema(form)) + text;
  const tokens = { inputTokens: 0, outputTokens: MOST_OUTPUT_TOKENS, cacheReadTokens: 0 };
  const cacheWriteTokens = Math.ceil(Buffer.byteLength(asked) / FEWEST_BYTES);
  return costPicoUsd(model, { ...tokens, cacheWriteTokens }) / 1e12;
}
