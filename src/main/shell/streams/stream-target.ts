import { localPaths, localToken } from "@quillmere/api-client/local-paths.ts";
import { createCredentialTokenSource } from "@quillmere/auth-client/token-source.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import {
  hostedWorkspaceOrg,
  localWorkspaceOrg,
  type ShellState,
} from "../../../shared/shell-state.ts";

/** Where a stream goes, and as whom. */
export type StreamTarget =
  | { kind: "local"; socket: string; token: string; workspace: string | null }
  | {
      kind: "hosted";
      url: string;
      workspace: string | null;
      /** Null when no sign-in can be used. */
      token: (forceRefresh: boolean) => Promise<string | null>;
    };

/** Throws a sentence when there is no way to the backend in view. */
export function streamTarget(state: ShellState, env: Environment): StreamTarget {
  if (state.backend === "local") {
    const { socket } = localPaths(env);
    return { kind: "local", socket, token: localToken(env), workspace: localWorkspaceOrg(state) };
  }
  if (state.apiUrl === null) throw new Error("No Quillmere API is configured.");
  const userId = state.hostedAccount?.id;
  const tokens = createCredentialTokenSource({ env, apiUrl: state.apiUrl, userId });
  return {
    kind: "hosted",
    url: state.apiUrl,
    workspace: hostedWorkspaceOrg(state),
    token: async (forceRefresh) => {
      const answer = await tokens.token({ forceRefresh });
      return answer.status === "ok" ? answer.token : null;
    },
  };
}
