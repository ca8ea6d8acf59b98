import { hash } from "node:crypto";
import { readLocalWorkspaces } from "@quillmere/api-client/local-workspaces.ts";
import { ModelRefusal } from "@quillmere/backend/model/model-refusal.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { KnowledgeFailureReason } from "@quillmere/schema/events/knowledge.ts";
import type {
  KnowledgePass,
  KnowledgeSource,
} from "@quillmere/schema/procedures/machine/knowledge.ts";
import { ZodError } from "zod";
import { type LocalStores, type StoreCalls, StoreFailure } from "../threads/local-stores.ts";
import { askInForm, type FormQuestion, mostUsd } from "./ask-in-form.ts";
import { docQuestion, linesIn, type PlannedDoc, planIn, planQuestion } from "./knowledge-form.ts";
import type { ModelAccess } from "./model-access.ts";
import type { OwnModel } from "./own-model.ts";

const VERSION = "knowledge@1";

export interface KnowledgeWriterOptions {
  env: Environment;
  stores: LocalStores;
  model: OwnModel;
  now(): number;
  signal: AbortSignal;
}

/** Writes docs about the system out of what sessions concluded, in each workspace where it is time. */
export async function writeKnowledge(options: KnowledgeWriterOptions): Promise<void> {
  const { env, stores, model, signal } = options;
  const teams = readLocalWorkspaces(env).teams.map(({ orgId }) => orgId);
  for (const orgId of [null, ...teams]) {
    const access = model.access();
    if (!access || signal.aborted) return;
    const store = stores(orgId);
    const pass = await store.query("knowledge.due");
    const isAffordable =
      pass && mostUsd(access, planQuestion(pass.sources, pass.docs)) <= pass.leftUsd;
    if (isAffordable) await new Pass(options, store, access, pass).run();
  }
}

/** One reading of everything. It ends in the log, whatever becomes of it. */
class Pass {
  readonly #options: KnowledgeWriterOptions;
  readonly #store: StoreCalls;
  readonly #access: ModelAccess;
  readonly #given: KnowledgePass;
  readonly #usage = { promptTokens: 0, completionTokens: 0, cachedTokens: 0 };
  #costUsd = 0;
  /** Today's spending limit ended the pass before all was read. */
  #isCutShort = false;
  readonly #docs = {
    created: 0,
    updated: 0,
    unchanged: 0,
    refused: 0,
    notWritten: 0,
    pruned: 0,
  };

  constructor(
    options: KnowledgeWriterOptions,
    store: StoreCalls,
    access: ModelAccess,
    given: KnowledgePass,
  ) {
    this.#options = options;
    this.#store = store;
    this.#access = access;
    this.#given = given;
  }

  async run(): Promise<void> {
    const { trigger, sourcesAt } = this.#given;
    const startedAt = new Date(this.#options.now()).toISOString();
    const { pruned } = await this.#store.mutate("knowledge.begin", { trigger, sourcesAt });
    this.#docs.pruned = pruned;
    try {
      await this.#write();
      await this.#store.mutate("knowledge.end", {
        trigger,
        docs: this.#docs,
        model: this.#access.model,
        // What the limit left out is written once there is money for it.
        sourcesAt: this.#isCutShort ? null : sourcesAt,
        usage: this.#usage,
        costUsd: this.#costUsd,
      });
    } catch (error) {
      if (error instanceof ModelRefusal && error.isOfKey) {
        this.#options.model.noteRejected(this.#access, error.status);
      }
      await this.#store.mutate("knowledge.fail", { trigger, startedAt, reason: reasonOf(error) });
      throw error;
    }
  }

  async #write(): Promise<void> {
    const { sources, docs } = this.#given;
    const plan = await this.#ask(planQuestion(sources, docs));
    if (plan === undefined) return;
    const failures: unknown[] = [];
    for (const doc of planIn(plan, sources)) {
      const known = docs.find(({ subject }) => subject.key === doc.subject.key);
      if (known?.isGone) this.#docs.refused += 1;
      else if (known?.inputs === hashOf(doc.sources)) this.#docs.unchanged += 1;
      else {
        await this.#writeDoc(doc).catch((error: unknown) => {
          if (!isOfDoc(error)) throw error;
          failures.push(error);
        });
      }
    }
    // The pass is repeated, for these docs alone.
    if (failures.length > 0) throw failures[0];
  }

  async #writeDoc(doc: PlannedDoc): Promise<void> {
    const { subject, sources } = doc;
    const answer = await this.#ask(docQuestion(doc));
    const lines = answer === undefined ? [] : linesIn(answer, sources);
    if (lines.length === 0) {
      this.#docs.notWritten += 1;
      return;
    }
    const remembered = sources.filter(({ id, citations }) => citations.includes(id)).length;
    const outcome = await this.#store.mutate("knowledge.write", {
      subject,
      lines,
      items: sources.map(({ id }) => id),
      source: { claimUnits: sources.length - remembered, fallbackUnits: remembered },
      generator: { name: "knowledge", version: 1, model: this.#access.model },
      inputs: hashOf(sources),
      plan: hashOf(this.#given.sources),
    });
    this.#docs[outcome] += 1;
  }

  /** Nothing when the answer could pass today's limit. */
  async #ask(question: FormQuestion): Promise<string | undefined> {
    const { signal } = this.#options;
    signal.throwIfAborted();
    if (mostUsd(this.#access, question) > this.#given.leftUsd - this.#costUsd) {
      this.#isCutShort = true;
      return undefined;
    }
    return askInForm(this.#access, {
      ...question,
      store: this.#store,
      version: VERSION,
      signal,
      onUsage: ({ inputTokens, cacheReadTokens, cacheWriteTokens, outputTokens, costPicoUsd }) => {
        this.#usage.promptTokens += inputTokens + cacheReadTokens + cacheWriteTokens;
        this.#usage.cachedTokens += cacheReadTokens;
        this.#usage.completionTokens += outputTokens;
        this.#costUsd += costPicoUsd / 1e12;
      },
    });
  }
}

/** The model refused this one, or wrote what cannot be read: others may fare better. */
function isOfDoc(error: unknown): boolean {
  if (error instanceof ModelRefusal) return error.status === 200;
  return error instanceof SyntaxError || error instanceof ZodError;
}

/** Only the kind: an error's own words may repeat what was read. */
function reasonOf(error: unknown): KnowledgeFailureReason {
  // It refused, took too long, or wrote what cannot be read.
  const ofModel = [ModelRefusal, SyntaxError, ZodError, DOMException];
  if (ofModel.some((kind) => error instanceof kind)) return "model";
  if (!(error instanceof StoreFailure)) return "unknown";
  return error.isRefusal ? "invalid" : "store";
}

function hashOf(sources: readonly KnowledgeSource[]): string {
  const told = sources.map(({ id, text }) => `${id} ${text}`).sort();
  return hash("sha256", told.join("\n"), "base64url");
}
