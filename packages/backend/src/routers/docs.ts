import type { MainContext } from "../context.ts";
import {
  archiveDoc,
  createDoc,
  linkIssue,
  linkSession,
  removeDoc,
  updateDoc,
} from "../docs/doc-writes.ts";
import { editDoc } from "../docs/live-text.ts";
import { docProvenance } from "../docs/provenance.ts";
import { docReferences } from "../docs/references.ts";
import {
  docDetail,
  nameVersion,
  restoreVersion,
  saveDoc,
  versionList,
  versionText,
} from "../docs/versions.ts";
import { listDocs, needDoc } from "../read-models/docs.ts";
import type { Router } from "./router.ts";

export const docsRouter: Router = {
  main: {
    "docs.detail": docDetail,
    "docs.knowledgeStatus": async ({ call, ports }) => {
      const model = (await ports.modelKeys?.inUse())?.notesModel;
      return call("knowledge.status", { hasWriter: model !== undefined });
    },
    "docs.select": ({ sql, caller, openDocs }, { entityId, ...selection }) => {
      needDoc(sql, entityId);
      openDocs.select(entityId, caller.principalId, selection);
      return null;
    },
  },
  reader: {
    "docs.list": listDocs,
    "docs.provenance": docProvenance,
    "docs.references": docReferences,
    "docs.version": versionText,
    "docs.versions": versionList,
  },
  writer: {
    "docs.archive": archiveDoc,
    "docs.create": createDoc,
    "docs.edit": editDoc,
    "docs.linkIssue": linkIssue,
    "docs.linkSession": linkSession,
    "docs.nameVersion": nameVersion,
    "docs.remove": removeDoc,
    "docs.restore": restoreVersion,
    "docs.save": saveDoc,
    "docs.update": updateDoc,
  },
  after: {
    "docs.archive": tellReaders,
    "docs.edit": tellReaders,
    "docs.remove": tellReaders,
    "docs.restore": tellReaders,
    "docs.save": tellReaders,
  },
};

/** Each open window reads for itself what it lacks. */
function tellReaders({ openDocs }: MainContext, { entityId }: { entityId: string }): void {
  openDocs.tellChange(entityId);
}
