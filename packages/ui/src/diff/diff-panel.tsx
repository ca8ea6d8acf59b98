import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { ChevronDown, ChevronLeft, ChevronRight, X } from "lucide-react";
import { useState } from "react";
import { QuietButton } from "../controls/button.tsx";
import { IconButton } from "../controls/icon-button.tsx";
import { Segmented } from "../controls/segmented.tsx";
import { Spoken } from "../controls/spoken.tsx";
import { useStoredChoice } from "../live/use-stored-choice.ts";
import { useSessionRoot } from "../session/context.tsx";
import { firstChangedLine, repoRelative } from "../why/file-target.ts";
import { useWhyOpener } from "../why/why-opener.tsx";
import { ChangeBody } from "./change-body.tsx";
import { Counts } from "./counts.tsx";
import styles from "./diff-panel.module.css";
import { type PanelFile, panelFile, panelRoom } from "./diff-panel-model.ts";
import { displayPath } from "./display-path.ts";
import { useWidth } from "./use-width.ts";

export interface DiffPanelProps {
  files: readonly FileSummary[];
  /** The path to show; none shows the first file. */
  selected?: string | null;
  onSelect?: (path: string) => void;
  onClose: () => void;
  /** Ids of calls that ended without any result. */
  unrecorded: ReadonlySet<string>;
}

const MODE_KEY = "quillmere.conversation.diffMode";
const LAYOUTS = [
  { value: "unified", label: "Unified" },
  { value: "split", label: "Split" },
] as const;

/** A session's changed files, one at a time, in a column of any width. */
export function DiffPanel(props: DiffPanelProps) {
  const { files, selected, onSelect, onClose, unrecorded } = props;
  const [choice, setChoice] = useState({ selected, path: selected });
  const [mode, setMode] = useStoredChoice(MODE_KEY, ["unified", "split"]);
  const [ref, width] = useWidth();
  const root = useSessionRoot();
  const { isWide, showsFolder } = panelRoom(width);
  // A new selection from outside counts more than what the person chose before it.
  const shown = panelFile(files, choice.selected === selected ? choice.path : selected, root);
  const choose = (path: string) => {
    setChoice({ selected, path });
    onSelect?.(path);
  };
  return (
    <section ref={ref} className={styles.panel} aria-label="Changes">
      <header className={styles.header}>
        {shown ? (
          <>
            {files.length > 1 && <Steps shown={shown} total={files.length} onChoose={choose} />}
            <FileName
              shown={shown}
              files={files}
              root={root}
              showsFolder={showsFolder}
              onChoose={choose}
            />
            <Counts counts={shown.counts} />
            <WhyButton file={shown.file} root={root} />
          </>
        ) : (
          <h2 className={styles.title}>Changes</h2>
        )}
        <span className={styles.gap} />
        {isWide && (
          <Segmented label="Diff layout" value={mode} options={LAYOUTS} onChange={setMode} />
        )}
        <IconButton label="Close changes" onClick={onClose}>
          <X />
        </IconButton>
      </header>
      {shown ? (
        <div className={styles.body} key={shown.file.path}>
          {shown.file.changes.map((change, index, { length }) => (
            <ChangeBody
              key={index}
              change={change}
              mode={isWide ? mode : "unified"}
              index={index}
              total={length}
              unrecorded={unrecorded.has(change.toolUseId)}
            />
          ))}
        </div>
      ) : (
        <p className={styles.empty}>No file changes yet.</p>
      )}
    </section>
  );
}

interface FileChoice {
  shown: PanelFile;
  onChoose: (path: string) => void;
}

function Steps({ shown, total, onChoose }: FileChoice & { total: number }) {
  return (
    <>
      <IconButton size="small" label="Previous file" onClick={() => onChoose(shown.previous)}>
        <ChevronLeft />
      </IconButton>
      <IconButton size="small" label="Next file" onClick={() => onChoose(shown.next)}>
        <ChevronRight />
      </IconButton>
      <span className={styles.position}>
        {shown.index + 1} of {total}
      </span>
    </>
  );
}

interface FileNameProps extends FileChoice {
  files: readonly FileSummary[];
  root: string | null;
  showsFolder: boolean;
}

/** The file's name. With more files it is a list to pick from, which lies invisible over it. */
function FileName({ shown, files, root, showsFolder, onChoose }: FileNameProps) {
  return (
    <span className={styles.file} title={shown.full}>
      <Spoken>File</Spoken>
      {showsFolder && <span className={styles.folder}>{shown.folder}</span>}
      <span className={styles.name}>{shown.name}</span>
      {files.length > 1 && (
        <>
          <ChevronDown className={styles.chevron} size={13} />
          <select
            aria-label="Changed file"
            className={styles.picker}
            value={shown.file.path}
            onChange={(event) => onChoose(event.target.value)}
          >
            {files.map(({ path }) => (
              <option key={path} value={path}>
                {displayPath(path, root).text}
              </option>
            ))}
          </select>
        </>
      )}
    </span>
  );
}

function WhyButton({ file, root }: { file: FileSummary; root: string | null }) {
  const open = useWhyOpener();
  if (!open || file.kind === "deleted") return null;
  const target = () => `${repoRelative(file.path, root)}:${firstChangedLine(file.changes)}`;
  return (
    <QuietButton
      size="small"
      title="The sessions behind this line"
      onClick={() => open(target(), root)}
    >
      Why
    </QuietButton>
  );
}
