/*
 * Draws the page for reading through a session's changes, with a filterable tree beside a column
 * of cards. Tree and cards take their names from one `shownPaths` result, and the filter narrows
 * the tree alone, so a picked file has its card. Picking a file writes it into the page's address
 * and then calls `show`, which makes it current, takes it out of the closed set and scrolls to its
 * card. An address that already names a file leads to the same `show` through an effect. Whether a
 * card is open follows from two sets together: the paths closed by hand and the marks of viewed
 * files.
 */
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { Check, Search } from "lucide-react";
import {
  type ReactNode,
  startTransition,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { QuietButton } from "../controls/button.tsx";
import { useCopied } from "../controls/copy-button.tsx";
import { TextField } from "../controls/field.tsx";
import { Segmented } from "../controls/segmented.tsx";
import { writePageHash } from "../links/page-hash.ts";
import { useSessionRoot } from "../session/context.tsx";
import { bringToTop } from "./bring-to-top.ts";
import type { DiffMode } from "./diff-table.tsx";
import { FileCard } from "./file-card.tsx";
import styles from "./files-changed.module.css";
import { inTreeOrder, matchingFiles } from "./files-changed-model.ts";
import { fileFromHash } from "./full-diff.tsx";
import { shownPaths } from "./shown-paths.ts";
import { Tree } from "./tree.tsx";
import { useDiffMode } from "./use-diff-mode.ts";
import { readViewed, viewedMark, writeViewed } from "./viewed-marks.ts";

const COPIED_MS = 1500;
/** Open files fill the highest window soon. */
const FIRST_SEEN = 3;

export interface FilesChangedProps {
  /**
   * Memos and the address effect go by the identity of this array, so a new array with equal files
   * computes the names, order and matches again.
   */
  files: readonly FileSummary[];
  sessionId: string;
  /** The edits of an open file. */
  renderBody: (file: FileSummary, mode: DiffMode) => ReactNode;
}

/** A session's changes to read through: a tree of the files, and a card for each of them. */
export function FilesChanged({ files, sessionId, renderBody }: FilesChangedProps) {
  const root = useSessionRoot();
  const shown = useMemo(() => shownPaths(files, root), [files, root]);
  // Holds all files whatever the filter says. The cards are drawn in this order, and `show` counts
  // on that to find one by its index.
  const ordered = useMemo(() => inTreeOrder(files, shown), [files, shown]);
  const [filter, setFilter] = useState("");
  const found = useMemo(() => matchingFiles(files, shown, filter), [files, shown, filter]);
  const [mode, setMode] = useDiffMode("split");
  // Read from the store once, at mount. Later changes go through `mark`, which keeps state and
  // store alike.
  const [viewed, setViewed] = useState(() => readViewed(sessionId));
  // Keeps the closed paths, not the open ones, so a file that joins the list later starts open.
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set());
  const [current, setCurrent] = useState<string>();
  // `useCopied` is called once for all cards, so its flag alone would show on each of them. This
  // path picks out the one card that it belongs to.
  const [copied, setCopied] = useState<string>();
  const { isCopied, copy } = useCopied(COPIED_MS);
  const cards = useRef<HTMLUListElement>(null);

  const isViewed = (file: FileSummary) => viewed.has(viewedMark(file));
  // The new set is made once and given to both state and store, so the two cannot differ.
  const mark = (file: FileSummary, isMarked: boolean) => {
    const marks = withMember(viewed, viewedMark(file), isMarked);
    setViewed(marks);
    writeViewed(sessionId, marks);
  };
  // Taking the path out of `closed` does not open a viewed file, whose mark keeps it shut. The
  // index in `ordered` serves as the index among the list's children, which holds only while each
  // file draws one element there. An unlisted path gives -1, and so no element.
  const show = (path: string, behavior: ScrollBehavior) => {
    setCurrent(path);
    setClosed((last) => withMember(last, path, false));
    const place = ordered.findIndex((file) => file.path === path);
    bringToTop(cards.current?.children[place], behavior);
  };
  useFileInAddress(files, (path) => show(path, "instant"));

  // Counts over all files, so the tally and the bar stay put while the reader filters the tree.
  const viewedCount = files.filter(isViewed).length;
  return (
    <div className={styles.frame}>
      <div className={styles.page}>
        <div className={styles.side}>
          <TextField
            icon={<Search />}
            label="Filter changed files"
            placeholder="Filter changed files"
            value={filter}
            onValueChange={setFilter}
          />
          {found.length > 0 ? (
            <Tree
              files={found}
              shown={shown}
              inset={8}
              rowOf={(file) => ({
                title: shown(file.path).full,
                isCurrent: file.path === current,
                ...(isViewed(file) && {
                  isDone: true,
                  end: <Check size={14} aria-label="Viewed" />,
                }),
              })}
              onPick={({ path }) => {
                nameInAddress(path);
                // A pick glides to its card, while a file named by the address is jumped to at
                // once.
                show(path, "smooth");
              }}
            />
          ) : (
            <p className={styles.none}>No file matches “{filter}”.</p>
          )}
        </div>
        <div className={styles.main}>
          <div className={styles.tools}>
            <Segmented
              label="Diff layout"
              value={mode}
              options={[
                { value: "split", label: "Split" },
                { value: "unified", label: "Unified" },
              ]}
              onChange={setMode}
            />
            <span className={styles.tally}>
              {viewedCount} of {files.length} viewed
            </span>
            <progress
              className={styles.bar}
              aria-label="Viewed files"
              value={viewedCount}
              max={files.length || 1}
            />
            <QuietButton size="small" onClick={() => startTransition(() => setClosed(new Set()))}>
              Expand all
            </QuietButton>
            <QuietButton
              size="small"
              onClick={() =>
                startTransition(() => setClosed(new Set(files.map(({ path }) => path))))
              }
            >
              Collapse all
            </QuietButton>
          </div>
          <ul ref={cards} className={styles.cards}>
            {ordered.map((file, index) => {
              const { path } = file;
              return (
                <FileCard
                  key={path}
                  file={file}
                  shown={shown}
                  isOpen={!closed.has(path) && !isViewed(file)}
                  isViewed={isViewed(file)}
                  isCurrent={path === current}
                  isFirst={index < FIRST_SEEN}
                  isCopied={isCopied && path === copied}
                  onToggle={() => {
                    // A viewed card is shut by its mark, not by `closed`, so toggling it lifts the
                    // mark.
                    if (isViewed(file)) mark(file, false);
                    else setClosed(withMember(closed, path, !closed.has(path)));
                  }}
                  onView={(isMarked) => mark(file, isMarked)}
                  onCopy={async () => {
                    // The path is kept only once the copy has succeeded, so a failed one leaves
                    // the earlier path in place.
                    if (await copy(shown(path).full)) setCopied(path);
                  }}
                >
                  {renderBody(file, mode)}
                </FileCard>
              );
            })}
          </ul>
        </div>
      </div>
    </div>
  );
}

/**
 * Returns a copy because React compares state by identity: a change to the set in place would not
 * be drawn. Adding a member twice or removing an absent one does no harm.
 */
function withMember(paths: ReadonlySet<string>, path: string, isMember: boolean): Set<string> {
  const changed = new Set(paths);
  if (isMember) changed.add(path);
  else changed.delete(path);
  return changed;
}

/** Opens at the file that the page's address names, as soon as it is in the list. */
function useFileInAddress(files: readonly FileSummary[], open: (path: string) => void): void {
  // The last path opened from the address. It starts undefined, so an address that names no file
  // equals it and nothing opens.
  const opened = useRef<string>(undefined);
  // An effect event sees the latest `files` and `open` without being a dependency. `open` is a new
  // function at each render, and as a dependency it would run the effect each time.
  const openNamed = useEffectEvent(() => {
    const path = fileFromHash(location.hash);
    // A list that is read anew does not take the reader back there.
    if (path === opened.current || !files.some((file) => file.path === path)) return;
    // Set only after the file was found in the list. A file that is named before it is listed is
    // therefore tried again with the next list.
    opened.current = path;
    if (path !== undefined) open(path);
  });
  useEffect(() => openNamed(), [files]);
  // The next session's page has other files.
  useLayoutEffect(() => () => nameInAddress(undefined), []);
}

/**
 * Must stay the inverse of `fileFromHash`, which decodes what is encoded here: "src/a b.ts"
 * becomes "#file=src%2Fa%20b.ts".
 */
const nameInAddress = (path: string | undefined): void =>
  writePageHash(path === undefined ? "" : `#file=${encodeURIComponent(path)}`);
