import styles from "./project-square.module.css";
import { projectColor } from "./projects.ts";

export interface ProjectSquareProps {
  /** Of the project, in degrees. */
  hue: number | null | undefined;
}

/** A project's colour. Its name stands beside it. */
export function ProjectSquare({ hue }: ProjectSquareProps) {
  return (
    <span className={styles.slot} aria-hidden>
      <i className={styles.square} style={{ background: projectColor(hue) }} />
    </span>
  );
}

export function NoProjectSquare() {
  return (
    <span className={styles.slot} aria-hidden>
      <i className={styles.square} data-empty />
    </span>
  );
}

/** The first letter of a team's name; without a team, an empty square. */
export function TeamMark({ name }: { name?: string }) {
  return (
    <span className={styles.slot} aria-hidden>
      <i className={styles.team} data-empty={name === undefined || undefined}>
        {[...(name?.trim() ?? "")][0]?.toUpperCase()}
      </i>
    </span>
  );
}
