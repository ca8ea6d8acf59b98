import { useEffect, useState } from "react";
import type { AppConfig } from "../../shared/app-config.ts";
import type { PreferencesBridge } from "../../shared/bridge.ts";
import styles from "./preferences.module.css";

/** The repositories that the app watches. Each answer of the app brings the whole list. */
export function Preferences({ bridge }: { bridge: PreferencesBridge }) {
  const [repos, setRepos] = useState<string[]>();
  const [failure, setFailure] = useState("");

  useEffect(() => {
    bridge.onConfig((config) => setRepos(config.repos));
    bridge.getConfig().then((config) => setRepos(config.repos), tellFailure(setFailure));
  }, [bridge]);

  /** A change that fails leaves the list as it was. */
  const show = (change: Promise<AppConfig>) => {
    setFailure("");
    change.then((config) => setRepos(config.repos), tellFailure(setFailure));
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
            <button
              type="button"
              className={styles.button}
              aria-label={`Remove ${repo}`}
              onClick={() => show(bridge.removeRepo(repo))}
            >
              Remove
            </button>
          </li>
        ))}
      </ul>
      <footer className={styles.foot}>
        <button type="button" className={styles.button} onClick={() => show(bridge.addRepo())}>
          Add Repo
        </button>
        <p role="alert">{failure}</p>
      </footer>
    </main>
  );
}

/** The host puts the channel's name in front of the sentence. */
function tellFailure(tell: (sentence: string) => void): (error: Error) => void {
  return (error) =>
    tell(error.message.replace(/^Error invoking remote method '[^']*': Error: /, ""));
}
