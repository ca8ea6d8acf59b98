import { useState } from "react";
import styles from "./workspace-mark.module.css";

export interface WorkspaceMarkProps {
  title: string;
  /** The workspace's picture, when it has one. */
  imageUrl?: string | null;
}

/** A workspace's picture, else the first letter of its name. */
export function WorkspaceMark({ title, imageUrl }: WorkspaceMarkProps) {
  const [brokenUrl, setBrokenUrl] = useState<string>();
  if (imageUrl && imageUrl !== brokenUrl) {
    return (
      <img className={styles.mark} src={imageUrl} alt="" onError={() => setBrokenUrl(imageUrl)} />
    );
  }
  return (
    <span className={styles.mark} aria-hidden>
      {[...title][0]?.toUpperCase()}
    </span>
  );
}
