import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import {
  startTransition,
  useCallback,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from "react";
import { QuietButton } from "../../controls/button.tsx";
import { Segmented } from "../../controls/segmented.tsx";
import { bringToTop } from "../../diff/bring-to-top.ts";
import { shownPaths } from "../../diff/shown-paths.ts";
import { Tree } from "../../diff/tree.tsx";
import { useDiffMode } from "../../diff/use-diff-mode.ts";
import { useWidth } from "../../diff/use-width.ts";
import { useSessionRoot } from "../context.tsx";
import { ChangedFile } from "./changed-file.tsx";
import type { ChangesView } from "./changes-client.ts";
import styles from "./changes-viewer.module.css";
import { unknownNote } from "./file-tallies.ts";
import { type FileTarget, fileAt, firstOpen } from "./open-files.ts";

/** From this width of the files' column on, in px, two sides fit beside each other. */
const SPLIT_WIDTH = 840;

/** About as many files as the highest window shows. */
const FIRST_SEEN = 30;

export interface ChangesViewerProps {
  files: readonly FileSummary[];
  sessionId: string;
  view?: ChangesView;
  /** The files are those of this commit. */
  commit?: string;
  readsRepository?: boolean;
  openAt?: FileTarget;
}

/** Changed files, each with its diffs behind a line, and the tree to find one in. */
export function ChangesViewer(props: ChangesViewerProps) {
  const { files, sessionId, view = "turns", commit, readsRepository, openAt } = props;
  const root = useSessionRoot();
  const shown = useMemo(() => shownPaths(files, root), [files, root]);
  const [open, setOpen] = useState<ReadonlySet<string>>(() => firstOpen(files));
  const [storedMode, setMode] = useDiffMode("unified");
  const [column, width] = useWidth();
  const list = useRef<HTMLUListElement>(null);
  const hasRoomForSplit = width === undefined || width >= SPLIT_WIDTH;

  const toggle = useCallback(
    (path: string) =>
      setOpen((last) => (last.has(path) ? without(last, path) : new Set(last).add(path))),
    [],
  );
  // Of hundreds of files each gets its turn between the person's own presses.
  const openAll = (some: readonly FileSummary[]) =>
    startTransition(() => setOpen(new Set(some.map(({ path }) => path))));
  const show = (file: FileSummary | undefined, behavior: ScrollBehavior) => {
    if (!file) return;
    setOpen((last) => new Set(last).add(file.path));
    bringToTop(list.current?.children[files.indexOf(file)], behavior);
  };
  const showTarget = useEffectEvent(
    () => openAt && show(fileAt(files, openAt.path, root), "instant"),
  );
  useEffect(() => {
    showTarget();
  }, [openAt]);

  return (
    <div className={styles.viewer} data-tree={files.length > 1}>
      {files.length > 1 && (
        <Tree
          className={styles.tree}
          files={files}
          shown={shown}
          inset={6}
          rowOf={(file) => {
            const note = unknownNote(file);
            const title = shown(file.path).text;
            return note
              ? { title, end: <span className={styles.unknown}>{note}</span> }
              : { title };
          }}
          onPick={(file) => show(file, "smooth")}
        />
      )}
      <div ref={column} className={styles.column}>
        <div className={styles.tools}>
          {hasRoomForSplit && (
            <Segmented
              label="Diff layout"
              value={storedMode}
              options={[
                { value: "unified", label: "Unified" },
                { value: "split", label: "Split" },
              ]}
              onChange={setMode}
            />
          )}
          <span className={styles.gap} />
          <QuietButton size="small" onClick={() => openAll(files)}>
            Expand all
          </QuietButton>
          <QuietButton size="small" onClick={() => openAll([])}>
            Collapse all
          </QuietButton>
        </div>
        <ul ref={list} className={styles.files}>
          {files.map((file, index) => (
            <ChangedFile
              isFirst={index < FIRST_SEEN}
              key={file.path}
              file={file}
              shown={shown}
              isOpen={open.has(file.path)}
              onToggle={toggle}
              mode={hasRoomForSplit ? storedMode : "unified"}
              sessionId={sessionId}
              view={view}
              commit={commit}
              readsRepository={readsRepository}
            />
          ))}
        </ul>
      </div>
    </div>
  );
}

function without(paths: ReadonlySet<string>, path: string): Set<string> {
  const rest = new Set(paths);
  rest.delete(path);
  return rest;
}
