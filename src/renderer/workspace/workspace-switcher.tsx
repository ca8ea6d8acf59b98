import { personOf } from "../lib/account.ts";
import { useShell } from "../shell/shell-context.ts";
import styles from "./workspace-switcher.module.css";

/** Names the workspace that the window shows. */
export function WorkspaceSwitcher() {
  const state = useShell();
  return <p className={styles.name}>{state.workspace.name ?? personOf(state)}</p>;
}
