import type { InstallNotice } from "@quillmere/schema/bridge/cli-install.ts";
import { complain, say } from "../log.ts";
import type { ConfigFile } from "../shell/config-file.ts";
import type { CliInstaller } from "./cli-installer.ts";

/** Installs the command-line tool at the first launch and renews it at later ones. */
export class CliAtLaunch {
  readonly #installer: Pick<CliInstaller, "launch">;
  readonly #config: ConfigFile;
  /** What a window tells the person, once. */
  #notice: Promise<InstallNotice | null> = Promise.resolve(null);

  constructor(installer: Pick<CliInstaller, "launch">, config: ConfigFile) {
    this.#installer = installer;
    this.#config = config;
  }

  /** A window may ask for the notice before the installation begins. */
  start(when: Promise<void>): void {
    this.#notice = when
      .then(() => this.#install())
      .catch((error: Error) => {
        complain(`[cli] ${error.message}`);
        return null;
      });
  }

  takeNotice(): Promise<InstallNotice | null> {
    const notice = this.#notice;
    this.#notice = Promise.resolve(null);
    return notice;
  }

  async #install(): Promise<InstallNotice | null> {
    const firstLaunch = this.#config.current.cliSetUp !== true;
    const { notice = null, done, outcome } = await this.#installer.launch({ firstLaunch });
    if (outcome?.ok === false) complain(`[cli] ${outcome.message}`);
    if (outcome?.ok) for (const line of outcome.lines) say(`[cli] ${line}`);
    // A first launch that failed is tried again as one.
    if (firstLaunch && done) this.#config.write({ ...this.#config.current, cliSetUp: true });
    return notice;
  }
}
