import { QuillmereMark } from "./quillmere-mark.tsx";
import styles from "./themed-mark.module.css";

/** The product's mark in the colours of the theme. `size` in px. */
export function ThemedMark({ size }: { size: number }) {
  return (
    <>
      <QuillmereMark palette="light" size={size} className={styles.light} />
      <QuillmereMark palette="dark" size={size} className={styles.dark} />
    </>
  );
}
