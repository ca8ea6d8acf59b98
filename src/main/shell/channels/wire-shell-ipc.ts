import { wireStreamChannels } from "../streams/stream-channels.ts";
import { wireAppChannels } from "./app-channels.ts";
import { wireMachineChannels } from "./machine-channels.ts";
import { wireProcedureChannels } from "./procedure-channels.ts";
import { wireRepositoryChannels } from "./repository-channels.ts";
import { wireShellChannels } from "./shell-channels.ts";
import type { ShellIpcDeps } from "./shell-ipc-deps.ts";
import { wireTeamChannels } from "./team-channels.ts";
import { wireTeamWorkChannels } from "./team-work-channels.ts";
import { TrustedChannels } from "./trusted-channels.ts";

/** Answers every request that a window can make. Called once, before the first window loads. */
export function wireShellIpc(deps: ShellIpcDeps): void {
  const channels = new TrustedChannels(deps.windows, deps.isTrustedUrl);
  wireShellChannels(channels, deps);
  wireProcedureChannels(channels, deps);
  wireStreamChannels(channels, deps);
  wireAppChannels(channels, deps);
  wireRepositoryChannels(channels, deps);
  wireTeamWorkChannels(channels, deps);
  wireMachineChannels(channels, deps);
  wireTeamChannels(channels, deps);
}
