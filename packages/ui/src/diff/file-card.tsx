import { lineCountState } from "@quillmere/changes/file-summaries.ts";
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { plural } from "@quillmere/schema/words.ts";
import { Check, ChevronRight, Copy } from "lucide-react";
import { type ReactNode, useId } from "react";
import { IconButton } from "../controls/icon-button.tsx";
import { CheckBox } from "../controls/tick.tsx";
import { ChangeBlocks } from "./change-blocks.tsx";
import { KIND_BADGE } from "./change-words.ts";
import { DrawnWhenNear } from "./drawn-when-near.tsx";
import styles from "./file-card.module.css";
import { likelyHeight } from "./likely-height.ts";
import { LineCounts } from "./line-counts.tsx";
import { PathName } from "./path-name.tsx";
import type { ShownPaths } from "./shown-paths.ts";

interface FileCardProps {
  file: FileSummary;
  shown: ShownPaths;
  isOpen: boolean;
  isViewed: boolean;
  isCurrent: boolean;
  /** Its path was copied just now. */
  isCopied: boolean;
  /** It is among the first that the reader sees. */
  isFirst: boolean;
  onToggle: () => void;
  onView: (isViewed: boolean) => void;
  onCopy: () => Promise<void>;
  children: ReactNode;
}

/** One file of the page, under a header that stays in view while the file is read. */
export function FileCard(props: FileCardProps) {
  const { file, shown, isOpen, isViewed, isCurrent, isCopied, isFirst, children } = props;
  const { path, previousPath, kind, added, removed, edits, failedEdits } = file;
  const name = shown(path);
  const previous = kind === "renamed" && previousPath ? shown(previousPath) : undefined;
  const lines = lineCountState(file);
  const boxId = useId();
  return (
    <li className={styles.place}>
      <DrawnWhenNear height={likelyHeight(file, isOpen)} atOnce={isFirst}>
        <div className={styles.card} data-current={isCurrent}>
          <div className={styles.header} data-open={isOpen}>
            <IconButton
              size="small"
              label={`${isOpen ? "Collapse" : "Expand"} ${name.text}`}
              aria-expanded={isOpen}
              className={styles.toggle}
              onClick={props.onToggle}
            >
              <ChevronRight />
            </IconButton>
            <LineCounts added={added} removed={removed} state={lines} />
            {lines !== "unknown" && <ChangeBlocks added={added} removed={removed} />}
            <PathName path={name} previous={previous} />
            <IconButton
              size="small"
              label={`Copy ${name.full}`}
              title="Copy path"
              onClick={props.onCopy}
            >
              {isCopied ? <Check /> : <Copy />}
            </IconButton>
            {KIND_BADGE[kind] && <span>{KIND_BADGE[kind]}</span>}
            {failedEdits > 0 && <span data-tone="warn">{failedEdits} failed</span>}
            <span className={styles.edits}>{plural(edits, "edit")}</span>
            <label className={styles.viewed} htmlFor={boxId}>
              <CheckBox
                id={boxId}
                label={`Viewed ${name.text}`}
                checked={isViewed}
                onChange={props.onView}
              />
              Viewed
            </label>
          </div>
          {isOpen && children}
        </div>
      </DrawnWhenNear>
    </li>
  );
}
