import { usePlatform } from "../keyboard/shortcut.tsx";
import { formatShortcut } from "../keyboard/shortcuts.ts";
import styles from "./key-cap.module.css";

interface KeyCapProps {
  combo: string;
  /** Labels it in another way than the reader's keyboard does. */
  formatKey?: (combo: string) => string;
}

/** A combination as the reader's keyboard labels it, drawn as a key. */
export function KeyCap({ combo, formatKey }: KeyCapProps) {
  const platform = usePlatform();
  const label = formatKey ? formatKey(combo) : formatShortcut(combo, platform);
  return <kbd className={styles.cap}>{label}</kbd>;
}
