import { messageOf } from "@quillmere/schema/words.ts";
import { z } from "zod";
import type { CallResult } from "../../shared/channels.ts";
import type { Backend } from "../../shared/shell-state.ts";
import type { CurrentShell } from "./current-shell.ts";
import type { ShellDeps } from "./shell-deps.ts";

interface WorkspaceLook {
  name: string | null;
  imageUrl: string | null;
}

const Profile = z.object({
  name: z.string().nullable().catch(null),
  imageUrl: z
    .url({ protocol: /^https$/ })
    .nullable()
    .catch(null),
  chosen: z.boolean().optional().catch(undefined),
});

/** Keeps the name and the picture of the workspace in view. */
export class ShownWorkspaceLook {
  readonly #shell: CurrentShell;
  readonly #deps: Pick<ShellDeps, "loadPicture" | "log">;
  readonly #readProfile: () => Promise<CallResult>;
  /** Data addresses by the addresses that they came from, each loaded once. */
  readonly #pictures = new Map<string, string>();
  #isMissed = false;

  constructor(
    shell: CurrentShell,
    deps: Pick<ShellDeps, "loadPicture" | "log">,
    readProfile: () => Promise<CallResult>,
  ) {
    this.#shell = shell;
    this.#deps = deps;
    this.#readProfile = readProfile;
  }

  /** Asks again if the service did not answer the last time. */
  async loadMissed(): Promise<void> {
    if (this.#isMissed) await this.load();
  }

  async load(): Promise<void> {
    this.#isMissed = false;
    const { ready, generation, backend } = this.#shell.state;
    if (!ready) return;
    const isWanted = () => this.#shell.state.generation === generation;
    const profile = await this.#profile(isWanted);
    if (!isWanted()) return;
    const { name, imageUrl: address } = workspaceLook(profile, backend);
    const known = address && this.#pictures.get(address);
    this.#show({ name, imageUrl: known ?? null });
    if (!address || known) return;
    const picture = await this.#deps.loadPicture(address);
    if (!picture) return;
    this.#pictures.set(address, picture);
    if (isWanted()) this.#show({ name, imageUrl: picture });
  }

  async #profile(isWanted: () => boolean): Promise<unknown> {
    try {
      const answer = await this.#readProfile();
      if (answer.ok) return answer.data;
      this.#isMissed = answer.error.code === null;
      throw new Error(answer.error.message);
    } catch (error) {
      if (isWanted()) this.#deps.log(`workspace.get failed: ${messageOf(error)}`);
      return undefined;
    }
  }

  #show({ name, imageUrl }: WorkspaceLook): void {
    const { state } = this.#shell;
    const { workspace } = state;
    if (workspace.name === name && (workspace.imageUrl ?? null) === imageUrl) return;
    this.#shell.publish({ ...state, workspace: { id: null, name, imageUrl } });
  }
}

/** How the switcher shows a workspace. Local seeds one with a name that nobody picked. */
export function workspaceLook(profile: unknown, backend: Backend): WorkspaceLook {
  const read = Profile.safeParse(profile).data;
  const isSeeded = backend === "local" && read?.chosen === false;
  return { name: isSeeded ? null : (read?.name ?? null), imageUrl: read?.imageUrl ?? null };
}
