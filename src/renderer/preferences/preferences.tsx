/*
 * Shows the watched repositories and lets the person add or remove one. The list arrives by the
 * first read, by the app's own reports and by the answer to each change, and each of these
 * replaces it whole. The page never edits the list itself, so what it shows is what the app last
 * said.
 */
import { SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import { useEffect, useState } from "react";
import type { AppConfig } from "../../shared/app-config.ts";
import type { PreferencesBridge } from "../../shared/bridge.ts";
import styles from "./preferences.module.css";

/** The repositories that the app watches. Each answer of the app brings the whole list. */
export function Preferences({ bridge }: { bridge: PreferencesBridge }) {
  // Undefined until the first answer, which keeps the hint for an empty list (length 0) from
  // showing while the list is still unknown.
  const [repos, setRepos] = useState<string[]>();
  const [failure, setFailure] = useState("");

  useEffect(() => {
    // The listener is set before the first read is asked for, so a change reported in between is
    // not missed.
    bridge.onConfig((config) => setRepos(config.repos));
    void bridge.getConfig().then((config) => setRepos(config.repos));
  }, [bridge]);

  /** A change that fails leaves the list as it was. */
  const show = (change: Promise<AppConfig>) => {
    // Cleared at the start of each attempt, so an old failure does not stand beside a later
    // success.
    setFailure("");
    // The rejection is handled here, so the buttons can pass their promise and forget it.
    change.then(
      (config) => setRepos(config.repos),
      (error) => setFailure(ipcSentence(error)),
    );
  };

  return (
    <main className={styles.page}>
      <h1 className={styles.heading}>Watched repos</h1>
      <p className={styles.hint}>
        Quillmere runs its watcher for each repo below, capturing agent sessions as they happen.
      </p>
      <ul className={styles.list}>
        {repos?.length === 0 && (
          <li className={styles.empty}>No repos yet — add the projects you work in.</li>
        )}
        {repos?.map((repo) => (
          <li key={repo} className={styles.row}>
            <span className={styles.path} title={repo}>
              <bdi>{repo}</bdi>
            </span>
            <SecondaryButton
              size="small"
              aria-label={`Remove ${repo}`}
              onClick={() => show(bridge.removeRepo(repo))}
            >
              Remove
            </SecondaryButton>
          </li>
        ))}
      </ul>
      <footer className={styles.foot}>
        <SecondaryButton onClick={() => show(bridge.addRepo())}>Add Repo</SecondaryButton>
        <p role="alert">{failure}</p>
      </footer>
    </main>
  );
}
