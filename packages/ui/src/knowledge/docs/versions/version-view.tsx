import { ArrowLeft, Pencil } from "lucide-react";
import { useId, useMemo, useState } from "react";
import { QuietButton, SecondaryButton } from "../../../controls/button.tsx";
import { CheckBox } from "../../../controls/tick.tsx";
import { absoluteTime } from "../../../format/time.tsx";
import { useScreenData } from "../../../live/use-screen-data.tsx";
import { docText } from "../export/doc-text.ts";
import { useDocsHost } from "../host.tsx";
import { DocMarkdown } from "../references/doc-markdown.tsx";
import { DocRefsProvider, type DocRefsState, useDocRefs } from "../references/lookups.ts";
import { changedBlocks, comparedRow } from "./changed-blocks.ts";
import { NameForm } from "./name-form.tsx";
import type { VersionChoice } from "./version-list.tsx";
import styles from "./version-view.module.css";
import { changeWords, diffWords, type WordPart } from "./word-changes.ts";

export interface DocVersionViewProps {
  entityId: string;
  choice: VersionChoice;
  /** The doc holds this version now. */
  isCurrent: boolean;
  readOnly: boolean;
  onBack: () => void;
  onRestored: () => void;
  onNamed: (name: string | null) => void;
}

const NOTHING_LINKED = { issues: [], sessions: [] };

/** One version in the doc's place, with what changed in it. */
export function DocVersionView(props: DocVersionViewProps) {
  const { entityId, choice, isCurrent, readOnly, onBack, onRestored, onNamed } = props;
  const { version, before, name, savedAt } = choice;
  const { api } = useDocsHost();
  const texts = useScreenData(
    async () => {
      const body = await api.version(entityId, version);
      return { body, base: before === undefined ? "" : await api.version(entityId, before) };
    },
    `doc-version:${entityId}:${version}:${before ?? ""}`,
  );
  const refs = useDocRefs(texts.data?.body ?? "", NOTHING_LINKED);
  const parts = useMemo(() => texts.data && changesIn(texts.data, refs), [texts.data, refs]);
  const changesId = useId();
  const [showsChanges, setShowsChanges] = useState(true);
  const [isNaming, setNaming] = useState(false);
  const [isRestoring, setRestoring] = useState(false);
  const [refusal, setRefusal] = useState<{ of: number; error: string }>();
  const error = texts.failure
    ? "Couldn't load that version."
    : refusal?.of === version && refusal.error;

  const restore = async () => {
    setRestoring(true);
    const restored = await api.restore(entityId, version);
    setRestoring(false);
    if (restored.ok) onRestored();
    else setRefusal({ of: version, error: restored.error });
  };
  return (
    <DocRefsProvider value={refs}>
      <header className={styles.bar}>
        <QuietButton onClick={onBack}>
          <ArrowLeft size={14} />
          Back to the doc
        </QuietButton>
        <div className={styles.label}>
          <strong>{name || absoluteTime(savedAt)}</strong>
          {parts && <span>{changeWords(parts)}</span>}
        </div>
        <label htmlFor={changesId} className={styles.choice}>
          <CheckBox id={changesId} checked={showsChanges} onChange={setShowsChanges} />
          Show changes
        </label>
        {!readOnly && (
          <QuietButton onClick={() => setNaming(true)}>
            <Pencil size={14} />
            {name ? "Rename" : "Name this version"}
          </QuietButton>
        )}
        {!readOnly && !isCurrent && (
          <SecondaryButton disabled={isRestoring} onClick={() => void restore()}>
            {isRestoring ? "Restoring…" : "Restore this version"}
          </SecondaryButton>
        )}
      </header>
      {isNaming && (
        <NameForm
          key={version}
          {...{ entityId, version, initial: name ?? "" }}
          onDone={(given) => {
            setNaming(false);
            if (given !== undefined) onNamed(given);
          }}
        />
      )}
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
      {!texts.data && !texts.failure && <p className={styles.quiet}>Loading…</p>}
      {texts.data && parts && (
        <VersionText body={texts.data.body} parts={showsChanges ? parts : undefined} />
      )}
    </DocRefsProvider>
  );
}

/** Compared in the words that a reader reads. */
function changesIn({ body, base }: { body: string; base: string }, { sessions }: DocRefsState) {
  const words = (text: string) =>
    docText(text, {
      bullet: "• ",
      session: (id) => sessions.get(id.toLowerCase())?.title,
      row: comparedRow,
    });
  return diffWords(words(base), words(body));
}

function VersionText({ body, parts }: { body: string; parts?: readonly WordPart[] }) {
  if (parts ? parts.length === 0 : body.trim() === "") {
    return <p className={styles.quiet}>This version was empty.</p>;
  }
  if (!parts) {
    return (
      <div className={styles.rendered}>
        <DocMarkdown text={body} />
      </div>
    );
  }
  return (
    <div className={styles.changes}>
      {changedBlocks(parts).map((block, place) => {
        if (block.kind === "lines") return <Changes key={place} parts={block.parts} />;
        return (
          <table key={place}>
            <tbody>
              {block.rows.map((row, line) => (
                <tr key={line}>
                  {row.map((cell, column) => (
                    <td key={column}>
                      <Changes parts={cell} />
                    </td>
                  ))}
                </tr>
              ))}
            </tbody>
          </table>
        );
      })}
    </div>
  );
}

const Changes = ({ parts }: { parts: readonly WordPart[] }) =>
  parts.map(({ kind, text }, place) => {
    if (kind === "add") return <ins key={place}>{text}</ins>;
    if (kind === "del") return <del key={place}>{text}</del>;
    return <span key={place}>{text}</span>;
  });
