import type { DocRecord } from "@quillmere/schema/procedures/docs.ts";
import { z } from "zod";
import { docRef } from "../refs.ts";
import { cut, read } from "./read.ts";

const MOST = 30;
const LONGEST_DOC = 20_000;

export const listDocs = read({
  description: "Lists the workspace's Knowledge docs, the newest change first.",
  input: z.object({ limit: z.int().min(1).max(MOST).optional() }),
  step: () => ({ what: "docs" }),
  run: async (ask, { limit = MOST }) => foundDocs(await ask("docs.list", {}), limit),
});

export const searchDocs = read({
  description: "Finds Knowledge docs by their titles and texts.",
  input: z.object({ query: z.string().trim().min(1).max(200) }),
  step: ({ query }) => ({ what: "doc_search", query }),
  run: async (ask, { query }) => foundDocs(await ask("docs.list", { query }), MOST),
});

export const readDoc = read({
  description: "Reads one Knowledge doc.",
  input: z.object({ id: z.guid().describe("The doc's id.") }),
  step: () => ({ what: "doc" }),
  run: async (ask, { id }) => {
    const { doc, body } = await ask("docs.detail", { entityId: id });
    const subject = docRef(doc);
    return {
      output: { ...docLine(doc), text: cut(body, LONGEST_DOC) },
      refs: [subject],
      step: { subject },
    };
  },
});

function foundDocs(docs: readonly DocRecord[], limit: number) {
  const shown = docs.slice(0, limit);
  const refs = shown.map(docRef);
  return {
    output: { docs: shown.map(docLine), total: docs.length },
    refs,
    step: { count: docs.length },
  };
}

function docLine({ entityId, title, updatedAt, excerpt }: DocRecord) {
  return { id: entityId, title, updatedAt, begins: excerpt };
}
