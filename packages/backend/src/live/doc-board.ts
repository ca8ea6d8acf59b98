import type { DocPresencePerson } from "@quillmere/schema/procedures/docs.ts";

/** A window in which somebody has a doc open. */
export interface DocReader {
  principalId: string;
  label: string;
  /** Something of the doc changed: the store has it. */
  onChange(): void;
  onPeople(people: DocPresencePerson[]): void;
}

type Selection = NonNullable<DocPresencePerson["selection"]>;

interface OpenDoc {
  readers: Set<DocReader>;
  /** By person. */
  selections: Map<string, Selection>;
}

/** Who has which doc open and where their carets are. It lives in memory only. */
export class DocBoard {
  readonly #docs = new Map<string, OpenDoc>();

  /** Tells at once who is there; answers how to leave. */
  join(docId: string, reader: DocReader): () => void {
    const doc = this.#docs.get(docId) ?? { readers: new Set(), selections: new Map() };
    this.#docs.set(docId, doc);
    doc.readers.add(reader);
    tellPeople(doc);
    return () => {
      if (!doc.readers.delete(reader)) return;
      const isStillThere = [...doc.readers].some(
        ({ principalId }) => principalId === reader.principalId,
      );
      if (!isStillThere) doc.selections.delete(reader.principalId);
      if (doc.readers.size === 0) this.#docs.delete(docId);
      else tellPeople(doc);
    };
  }

  select(docId: string, principalId: string, selection: Selection): void {
    const doc = this.#docs.get(docId);
    if (!doc) return;
    doc.selections.set(principalId, selection);
    tellPeople(doc);
  }

  tellChange(docId: string): void {
    for (const reader of [...(this.#docs.get(docId)?.readers ?? [])]) reader.onChange();
  }

  /** Tells the readers of every open doc that theirs may have changed. */
  tellChanges(): void {
    for (const docId of [...this.#docs.keys()]) this.tellChange(docId);
  }
}

/** Each person once, however many windows they have it open in. */
function tellPeople({ readers, selections }: OpenDoc): void {
  const people = new Map<string, DocPresencePerson>();
  for (const { principalId, label } of readers) {
    people.set(principalId, { principalId, label, selection: selections.get(principalId) });
  }
  for (const { onPeople } of [...readers]) onPeople([...people.values()]);
}
