import { type KeyboardEvent, type ReactNode, useState } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import { DrawnWhenNear } from "./drawn-when-near.tsx";
import type { TreeNode } from "./file-tree.ts";
import styles from "./tree-rows.module.css";

/** Of one level against the one around it, in px. */
const STEP = 12;
const ROW_HEIGHT = 25;
/** Files that are drawn with the tree; the others as the reader comes near. */
const FIRST_SEEN = 30;

/** What a file's row shows beside its name. */
export interface TreeFile {
  title: string;
  /** Stands at the row's end. */
  end?: ReactNode;
  isCurrent?: boolean;
  isDone?: boolean;
}

export interface TreeRowsProps {
  nodes: readonly TreeNode[];
  /** The room before the first level, in px. */
  inset: number;
  fileOf: (node: TreeNode & { path: string }) => TreeFile | undefined;
  onPick: (path: string) => void;
  className?: string;
}

/** Changed files by folder. One stop for Tab; the arrow keys go from file to file. */
export function TreeRows({ className, ...props }: TreeRowsProps) {
  const [stop, setStop] = useState<string>();
  const paths = treePaths(props.nodes);
  const level = {
    ...props,
    stop: paths.find((path) => path === stop) ?? paths[0],
    setStop,
    first: new Set(paths.slice(0, FIRST_SEEN)),
  };
  return (
    <nav aria-label="Changed files" className={className} onKeyDown={walk}>
      <Level {...level} />
    </nav>
  );
}

/** The paths of a tree's files, from top to bottom. */
export function treePaths(nodes: readonly TreeNode[]): string[] {
  return nodes.flatMap(({ path, children }) => (path === undefined ? treePaths(children) : [path]));
}

interface LevelProps extends Omit<TreeRowsProps, "className"> {
  stop: string | undefined;
  setStop: (path: string) => void;
  first: ReadonlySet<string>;
}

function Level(props: LevelProps) {
  const { nodes, inset, fileOf, onPick, stop, setStop, first } = props;
  return (
    <ul>
      {nodes.map((node) => {
        const { name, path, children } = node;
        const style = { paddingInlineStart: inset };
        if (path === undefined) {
          return (
            <li key={`${name}/`}>
              <span className={styles.row} style={style}>
                <span className={styles.folder}>{name}/</span>
              </span>
              <Level {...props} nodes={children} inset={inset + STEP} />
            </li>
          );
        }
        const file = fileOf({ ...node, path });
        if (!file) return null;
        return (
          <li key={path}>
            <DrawnWhenNear height={ROW_HEIGHT} atOnce={first.has(path)}>
              <PlainButton
                className={styles.row}
                style={style}
                title={file.title}
                tabIndex={path === stop ? 0 : -1}
                aria-current={file.isCurrent || undefined}
                data-done={file.isDone}
                onFocus={() => setStop(path)}
                onClick={() => onPick(path)}
              >
                <span className={styles.name}>{name}</span>
                {file.end}
              </PlainButton>
            </DrawnWhenNear>
          </li>
        );
      })}
    </ul>
  );
}

function walk(event: KeyboardEvent<HTMLElement>): void {
  const rows = [...event.currentTarget.querySelectorAll("button")];
  const at = rows.findIndex((row) => row.matches(":focus"));
  const targets = new Map([
    ["ArrowDown", at + 1],
    ["ArrowUp", at - 1],
  ]);
  const row = rows[targets.get(event.key) ?? -1];
  if (!row) return;
  event.preventDefault();
  row.focus();
}
