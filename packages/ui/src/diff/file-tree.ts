export interface ChangedFile {
  /** Folders and name, joined by "/". */
  path: string;
  added: number;
  removed: number;
  /** How much of the counts is known, for whoever draws the file. */
  lines?: "known" | "partial" | "unknown";
  unknownNote?: string;
}

/** A file, or a folder with the sums of all that is in it. */
export interface TreeNode extends Omit<ChangedFile, "path"> {
  /** One name, or those of several folders that each hold nothing but the next. */
  name: string;
  /** None for a folder. */
  path?: string;
  children: TreeNode[];
}

interface Entry {
  file: ChangedFile;
  /** The names of the path from this level on. */
  names: readonly string[];
}

/** The changed files by folder: folders first, then files, each by name. */
export function fileTree(files: readonly ChangedFile[]): TreeNode[] {
  const entries = files.map((file) => ({ file, names: file.path.split("/").filter(Boolean) }));
  return nodesOf(entries.filter(({ names }) => names.length > 0));
}

function nodesOf(entries: readonly Entry[]): TreeNode[] {
  // A file and a folder may have one name.
  const groups = Map.groupBy(entries, ({ file, names }) =>
    names.length === 1 ? `file ${file.path}` : `folder ${names[0]}`,
  );
  // By the folder's own name: the names of those folded into it come later.
  return [...groups.values()].sort(inOrder).map(nodeOf);
}

function nodeOf(entries: readonly Entry[]): TreeNode {
  const [first] = entries;
  const name = first?.names[0] ?? "";
  const counts = {
    added: entries.reduce((sum, { file }) => sum + file.added, 0),
    removed: entries.reduce((sum, { file }) => sum + file.removed, 0),
  };
  if (first?.names.length === 1) return { ...first.file, name, ...counts, children: [] };
  const children = nodesOf(entries.map(({ file, names }) => ({ file, names: names.slice(1) })));
  const [only] = children;
  return children.length === 1 && only?.path === undefined && only
    ? { ...only, name: `${name}/${only.name}` }
    : { name, ...counts, children };
}

function inOrder([one]: Entry[], [other]: Entry[]): number {
  const isFolder = (entry?: Entry) => Number((entry?.names.length ?? 0) > 1);
  const nameOf = (entry?: Entry) => entry?.names[0] ?? "";
  return isFolder(other) - isFolder(one) || nameOf(one).localeCompare(nameOf(other));
}
