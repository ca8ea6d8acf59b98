import type { ComponentProps } from "react";
import styles from "./spoken.module.css";

type SpokenProps = Pick<ComponentProps<"span">, "id" | "role" | "children">;

/** Read out, and not drawn. */
export const Spoken = (props: SpokenProps) => <span {...props} className={styles.spoken} />;
