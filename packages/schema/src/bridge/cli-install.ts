/** The `quillmere` command on this computer. Paths write the home folder as "~". */
export type CliInstallState =
  | { state: "unavailable"; reason: string }
  | { state: "missing"; path: string; bundledVersion: string }
  | {
      state: "installed";
      path: string;
      /** None for a script, a link or a copy that does not answer. */
      version: string | null;
      bundledVersion: string;
      newerInApp: boolean;
      /** A release that the app may replace. */
      ours: boolean;
    };

/** What became of installing the command at the first launch. */
export interface InstallNotice {
  tone: "ok" | "attention" | "failed";
  text: string;
  /** What is left for the person to run. */
  steps?: { label: string; command: string }[];
}
