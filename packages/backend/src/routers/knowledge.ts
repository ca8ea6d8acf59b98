import { duePass } from "../knowledge/due-pass.ts";
import { knowledgeStatus } from "../knowledge/status.ts";
import { pruneDocs, writeKnowledgeDoc } from "../knowledge/write-doc.ts";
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
    "knowledge.begin": ({ openDocs }) => openDocs.tellChanges(),
    "knowledge.write": ({ openDocs }) => openDocs.tellChanges(),
  },
};
