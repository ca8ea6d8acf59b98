import type { DocRecord } from "@quillmere/schema/procedures/docs.ts";
import { type ReactNode, useState } from "react";
import { ConfirmDialog } from "../dialogs/confirm.tsx";
import { ipcSentence } from "../errors/sentence.ts";
import { docHref } from "../links/hrefs.ts";
import { ContextMenuArea } from "../menus/context-menu.tsx";
import { useForgetTab } from "../tabs/use-forget-tab.ts";
import { DELETE_DOC_BODY } from "./docs/doc-modes.ts";
import { useKnowledge } from "./knowledge-host.tsx";
import { docTitle } from "./knowledge-model.ts";

const ASKS = {
  archive: {
    verb: "Archive",
    body: "It leaves Knowledge and the pickers. Its versions are kept.",
    confirm: "Archive",
    write: "archiveDoc",
    refused: "Could not archive the doc.",
  },
  delete: {
    verb: "Delete",
    body: DELETE_DOC_BODY,
    confirm: "Delete doc",
    write: "deleteDoc",
    refused: "Could not delete the doc.",
  },
} as const;

/** A right click on a doc offers ways to open it, and to take it away after a question. */
export function DocMenu({ doc, children }: { doc: DocRecord; children: ReactNode }) {
  const { host, writes } = useKnowledge();
  const [asked, setAsked] = useState<keyof typeof ASKS>();
  const ask = ASKS[asked ?? "archive"];
  const forgetTab = useForgetTab();
  const confirm = async () => {
    try {
      await writes[ask.write](doc.entityId);
    } catch (refusal) {
      return ipcSentence(refusal, ask.refused);
    }
    if (asked === "delete") forgetTab(docHref(doc));
    host.refresh();
    return undefined;
  };
  return (
    <>
      <ContextMenuArea
        label={`${docTitle(doc)} actions`}
        entries={[
          ...host.openEntries(docHref(doc)),
          "separator",
          { label: "Archive…", onSelect: () => setAsked("archive") },
          { label: "Delete…", danger: true, onSelect: () => setAsked("delete") },
        ]}
      >
        {children}
      </ContextMenuArea>
      <ConfirmDialog
        open={asked !== undefined}
        title={`${ask.verb} ${docTitle(doc)}?`}
        body={ask.body}
        confirmLabel={ask.confirm}
        onConfirm={confirm}
        onClose={() => setAsked(undefined)}
      />
    </>
  );
}
