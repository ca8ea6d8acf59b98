import type { MainContext } from "../context.ts";
import { duePass } from "../knowledge/due-pass.ts";
import { knowledgeStatus } from "../knowledge/status.ts";
import { pruneDocs, writeKnowledgeDoc } from "../knowledge/write-doc.ts";
import { docsByModel } from "../knowledge/written-docs.ts";
import type { Router } from "./router.ts";

export const knowledgeRouter: Router = {
  reader: { "knowledge.due": duePass, "knowledge.status": knowledgeStatus },
  writer: {
    "knowledge.begin": (context, started) => {
      context.append("quillmere.knowledge.started", started);
      return { pruned: pruneDocs(context) };
    },
    "knowledge.write": writeKnowledgeDoc,
    "knowledge.end": (context, ran) => {
      context.append("quillmere.knowledge.ran", ran);
      return null;
    },
    "knowledge.fail": (context, failed) => {
      context.append("quillmere.knowledge.failed", failed);
      return null;
    },
  },
  after: {
    "knowledge.begin": tellReaders,
    "knowledge.write": tellReaders,
  },
};

/** Each open window reads for itself what it lacks. */
function tellReaders({ sql, openDocs }: MainContext): void {
  for (const { docId } of docsByModel(sql)) openDocs.tellChange(docId);
}
