import { MARK, markShapes } from "@quillmere/brand/mark.ts";
import { LOCKUP } from "@quillmere/brand/wordmark.ts";
import styles from "./window.module.css";

/** The mark and the name on the window's ground. */
export function Window() {
  const shapes = markShapes("dots", "light");
  return (
    <main className={styles.window}>
      <svg
        className={styles.mark}
        viewBox={`0 0 ${MARK.viewBox} ${MARK.viewBox}`}
        aria-hidden="true"
      >
        {shapes.map(({ cx, cy, r }) => (
          <circle key={`${cx} ${cy}`} cx={cx} cy={cy} r={r} />
        ))}
      </svg>
      <h1 className={styles.name}>{LOCKUP.wordmark}</h1>
    </main>
  );
}
