import { SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { desktopDocsApi } from "@quillmere/ui/knowledge/docs/api.ts";
import column from "@quillmere/ui/knowledge/docs/editor/doc-editor.module.css";
import type { OwnEdit } from "@quillmere/ui/knowledge/docs/editor/own-edit.ts";
import { RichDocEditor } from "@quillmere/ui/knowledge/docs/editor/rich-doc-editor.tsx";
import { type DocsHost, DocsHostProvider } from "@quillmere/ui/knowledge/docs/host.tsx";
import type { TextSelection } from "@quillmere/ui/knowledge/docs/selection.ts";
import { DocSession } from "@quillmere/ui/knowledge/docs/session.ts";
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

/** A doc that lies nowhere. */
class Paper {
  #session: DocSession;
  readonly #onChange: (text: string) => void;

  constructor(text: string, onChange: (text: string) => void) {
    this.#session = new DocSession({ text, revision: 0, me: "", send: () => {} });
    this.#onChange = onChange;
  }

  write({ text, before, selection, composition }: OwnEdit): void {
    this.#session.edit(text, selection, before, composition);
    this.#onChange(this.#session.text);
  }

  /** Somebody else's new text. */
  receive(text: string): void {
    const before = this.#session;
    this.#session = new DocSession({ text, revision: 0, me: "", send: () => {}, before });
    this.#onChange(text);
  }

  follow(selection: TextSelection, from: string): TextSelection {
    return this.#session.follow(selection, from);
  }

  canStep(direction: "back" | "forth"): boolean {
    return this.#session.canStep(direction);
  }

  step(direction: "back" | "forth"): void {
    this.#session.step(direction);
    this.#onChange(this.#session.text);
  }
}

/** The rich editor over a plain text, in a doc of any length. Each button begins a new one. */
export function Docs() {
  const [{ number, length }, setDoc] = useState({ number: 1, length: 1 });
  const begin = (length: number) => setDoc({ number: number + 1, length });
  return (
    <Group title="A doc" wide>
      <Row>
        <SecondaryButton onClick={() => begin(1)}>Short doc</SecondaryButton>
        <SecondaryButton onClick={() => begin(LONG)}>Doc of 180 KB</SecondaryButton>
      </Row>
      <Doc key={number} start={PART.repeat(length)} />
    </Group>
  );
}

function Doc({ start }: { start: string }) {
  const [text, setText] = useState(start);
  const [paper] = useState(() => new Paper(start, setText));
  const [caret, setCaret] = useState(60);
  const write = () => {
    paper.receive(text.replace("Each line", "Each printed line"));
    setCaret(caret + 1);
  };
  return (
    <>
      <Row>
        <SecondaryButton onClick={write}>Somebody writes</SecondaryButton>
      </Row>
      <Framed>
        <div className={column.scroll} style={{ height: 420, padding: "0 20px" }}>
          <DocsHostProvider host={HOST}>
            <RichDocEditor
              text={text}
              steps={paper}
              isReadOnly={false}
              carets={[{ ...TOMAS, anchor: caret - 10, head: caret }]}
              follow={(selection, from) => paper.follow(selection, from)}
              onEdit={(edit) => paper.write(edit)}
              mayOrder={() => true}
              onOrder={(next, before) => paper.write({ text: next, before })}
              onSelect={() => {}}
            />
          </DocsHostProvider>
        </div>
      </Framed>
      <pre data-testid="doc-markdown" hidden>
        {text}
      </pre>
    </>
  );
}
