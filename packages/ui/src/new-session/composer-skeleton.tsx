import styles from "./new-session.module.css";

/** The prompt and its choosers while the places are read. A quick answer never shows it. */
export const ComposerSkeleton = () => (
  <div className={styles.skeleton} aria-busy="true">
    <i />
    <i />
    <i />
    <i />
  </div>
);
