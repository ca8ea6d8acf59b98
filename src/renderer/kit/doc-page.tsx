import { desktopDocsApi } from "@quillmere/ui/knowledge/docs/api.ts";
import { DocEditor } from "@quillmere/ui/knowledge/docs/editor/doc-editor.tsx";
import { registerDocsHost } from "@quillmere/ui/knowledge/docs/host.tsx";
import { testDoc } from "@quillmere/ui/knowledge/test-docs.ts";
import { Framed, Group } from "./group.tsx";

const nobody = () => Promise.reject(new Error("Nothing answers here."));

registerDocsHost({
  api: desktopDocsApi({ query: nobody, mutate: nobody }, () => null),
  connect: nobody,
  navigation: { open: () => {}, refresh: () => {} },
});

const DETAIL = {
  doc: testDoc({ title: "Rounding" }),
  body: "Each line is rounded once.",
  revision: 1,
  version: 3,
  unsaved: false,
};

/** A whole doc in an app that sets no options, with no connection. */
export function DocPage() {
  return (
    <Group title="A doc's page" wide>
      <Framed>
        <div style={{ height: 420, display: "flex" }}>
          <DocEditor initial={DETAIL} me="" places={{ people: [], projects: [], teams: [] }} />
        </div>
      </Framed>
    </Group>
  );
}
