import styles from "./dots.module.css";

/** Something is under way. */
export function Dots() {
  return (
    <span className={styles.dots} aria-hidden>
      <i />
      <i />
      <i />
    </span>
  );
}
