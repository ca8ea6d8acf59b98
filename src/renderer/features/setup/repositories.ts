import type { RepositorySetup } from "@quillmere/ui/setup/inputs.ts";
import type { Bridge } from "../../../shared/bridge.ts";

/** This computer's repositories, for first run and for the settings. */
export const repositorySetup = ({ local }: Pick<Bridge, "local">): RepositorySetup => ({
  pick: local.pickRepositories,
  suggest: local.suggestRepositories,
  git: local.gitStatus,
  installGit: local.installGit,
  enabled: local.enabledRepositories,
  remove: local.removeRepository,
  share: local.shareRepository,
  async enable(plan, onLine, onProgress) {
    const ends = [local.onEnableLine(onLine), onProgress && local.onEnableProgress(onProgress)];
    try {
      return await local.enableRepositories(plan);
    } finally {
      for (const end of ends) end?.();
    }
  },
});
