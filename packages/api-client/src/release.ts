/** What a release build of the command-line tool says about itself. */
export interface ReleaseRecord {
  version: string;
  /** 32 hexadecimal characters that tell two builds of one version apart. */
  stamp: string;
  /** Whether a release workflow built it, not a person. */
  workflow: boolean;
  /** The hosted service of this build. */
  apiUrl?: string | undefined;
  /** The command that installs the newest release. */
  installCommand: string;
}

/** The bundler puts the record here; in a working copy the name does not exist. */
declare const QUILLMERE_RELEASE: ReleaseRecord | undefined;

export const RELEASE: ReleaseRecord | undefined =
  typeof QUILLMERE_RELEASE === "undefined" ? undefined : QUILLMERE_RELEASE;

/** The version of the running program, also in a working copy. */
export const VERSION = RELEASE?.version ?? "0.1.0";
