import type { DisplayPath } from "./display-path.ts";
import styles from "./path-name.module.css";

export interface PathNameProps {
  path: DisplayPath;
  /** Where the file was before it moved. */
  previous?: DisplayPath;
}

/** A file's path, with its name stronger than its folder. */
export function PathName({ path, previous }: PathNameProps) {
  const end = path.text.lastIndexOf("/") + 1;
  return (
    <span className={styles.path}>
      {previous && (
        <>
          <del title={previous.full}>{previous.text}</del>
          {" → "}
        </>
      )}
      <span title={path.full}>
        <span className={styles.folder}>{path.text.slice(0, end)}</span>
        <b>{path.text.slice(end)}</b>
      </span>
    </span>
  );
}
