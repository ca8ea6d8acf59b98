import { SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { desktopDocsApi } from "@quillmere/ui/knowledge/docs/api.ts";
import { RichDocEditor } from "@quillmere/ui/knowledge/docs/editor/rich-doc-editor.tsx";
import { type DocsHost, DocsHostProvider } from "@quillmere/ui/knowledge/docs/host.tsx";
import { useState } from "react";
import { Framed, Group, Row } from "./group.tsx";

const PART = `## Where we round

Each line is rounded *once*, after its tax: see FER-128 and \`formatTotal\`. The total is the sum of the rounded lines, so it always matches the printed invoice. It used to be the other way round, and long invoices were a cent off the sum of their lines.

An amount is a whole number of cents from the moment it is stored until somebody reads it. Fractions of a cent exist only while one line is worked out. Exchange rates keep six decimals and are read once a day, after the bank has published them.

Numbers have no gaps.
A sent invoice keeps its number.

* readInvoice and formatTotal are the only places where cents become a price
* A credit note takes the __rounded lines__ of its invoice, and never rounds again
* An invoice keeps the rate of its own day

| Step | Unit | Rounded |
|-|-|-|
| Line before tax | Fraction of a cent | No |
| Line after tax | Cents | Half up |

`;

/** So many make 180 KB. */
const LONG = 190;

const nobody = () => Promise.reject(new Error("Nothing answers here."));

const HOST: DocsHost = {
  api: desktopDocsApi({ query: nobody, mutate: nobody }, () => null),
  connect: nobody,
  navigation: { open: () => {}, refresh: () => {} },
};

const TOMAS = { principalId: "tomas", label: "Tomas Lind" };

/** The rich editor over a plain text, in a doc of any length. */
export function Docs() {
  const [doc, setDoc] = useState({ text: PART, length: 1 });
  const [caret, setCaret] = useState(60);
  const open = (length: number) => setDoc({ text: PART.repeat(length), length });
  const write = () => {
    setDoc({ ...doc, text: doc.text.replace("Each line", "Each printed line") });
    setCaret(caret + 1);
  };
  return (
    <Group title="A doc" wide>
      <Row>
        <SecondaryButton onClick={() => open(1)}>Short doc</SecondaryButton>
        <SecondaryButton onClick={() => open(LONG)}>Doc of 180 KB</SecondaryButton>
        <SecondaryButton onClick={write}>Somebody writes</SecondaryButton>
      </Row>
      <Framed>
        <div style={{ height: 420, overflow: "auto", padding: "0 20px" }}>
          <DocsHostProvider host={HOST}>
            <RichDocEditor
              key={doc.length}
              text={doc.text}
              isReadOnly={false}
              carets={[{ ...TOMAS, anchor: caret - 10, head: caret }]}
              onEdit={(text) => setDoc({ ...doc, text })}
              onSelect={() => {}}
            />
          </DocsHostProvider>
        </div>
      </Framed>
      <pre data-testid="doc-markdown" hidden>
        {doc.text}
      </pre>
    </Group>
  );
}
