import { type DocsApi, desktopDocsApi } from "@quillmere/ui/knowledge/docs/api.ts";
import { MarkdownBox } from "@quillmere/ui/knowledge/docs/editor/markdown-box.tsx";
import { type DocsHost, DocsHostProvider } from "@quillmere/ui/knowledge/docs/host.tsx";
import { useState } from "react";
import { Framed, Group } from "./group.tsx";

const nobody = () => Promise.reject(new Error("Nothing answers here."));

/** Whatever is typed after "@", these match. */
const search: DocsApi["search"] = async () => [
  { type: "issue", id: "1", ref: "FER-128", title: "Totals drift by a cent", score: 3 },
  { type: "session", id: "2", sessionId: "2", title: "Store line prices", score: 2 },
];

const HOST: DocsHost = {
  api: { ...desktopDocsApi({ query: nobody, mutate: nobody }, () => null), search },
  connect: nobody,
  navigation: { open: () => {}, refresh: () => {} },
};

/** A doc's text as it is stored. "@" opens the list of what it can name. */
export function MarkdownDoc() {
  const [text, setText] = useState("# Rounding\n\nEach line is rounded once.\n");
  return (
    <Group title="A doc in Markdown">
      <DocsHostProvider host={HOST}>
        <Framed>
          <MarkdownBox
            text={text}
            selection={{ anchor: 0, head: 0 }}
            follow={(selection) => selection}
            isReadOnly={false}
            carets={[]}
            onChange={(edit) => setText(edit.text)}
            onSelect={() => {}}
            onStep={() => {}}
          />
        </Framed>
      </DocsHostProvider>
    </Group>
  );
}
