import { usePlatform } from "../keyboard/shortcut.tsx";
import { formatShortcut } from "../keyboard/shortcuts.ts";
import styles from "./key-cap.module.css";

/** A combination as the reader's keyboard labels it, drawn as a key. */
export function KeyCap({ combo }: { combo: string }) {
  return <kbd className={styles.cap}>{formatShortcut(combo, usePlatform())}</kbd>;
}
