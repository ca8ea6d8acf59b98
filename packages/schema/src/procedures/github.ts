import { z } from "zod";
import { GitHubRepositoryMark } from "../events/github-connections.ts";
import { GitHubFullName } from "../github.ts";
import { mutation, NoInput, query } from "./procedure.ts";

export interface GitHubInstallation {
  installationId: number;
  account: { login: string };
  /** GitHub's own page for it. */
  manageUrl?: string;
}

/** A repository that the workspace knows through GitHub. */
export interface GitHubRepositoryRow {
  fullName: string;
  /** Cloud sessions may open it. */
  connected: boolean;
  /** GitHub offers it, and nobody here has connected it yet. */
  available?: boolean;
  private: boolean;
  connectedAt: string;
  connectedBy?: { name?: string };
  connectedByLogin?: string;
  via: "installation" | "restored" | "operator" | "github";
  isDefault: boolean;
  /** A demo or test repository, and nobody's real code. */
  sample: boolean;
  removedByGitHub: boolean;
  removedOnGitHub?: "removed" | "deleted" | "uninstalled";
  removedAt?: string;
  removedBy?: { name?: string };
}

export interface GitHubStatus {
  available: boolean;
  /** Why it is not. */
  unavailableReason: string;
  contents: "read" | "write";
  /** The only hosts that a cloud session reaches; null for the usual ones. */
  sandboxEgress: string[] | null;
  installations: GitHubInstallation[];
  repositories: GitHubRepositoryRow[];
}

const OneRepository = z.object({ fullName: GitHubFullName });

export const githubProcedures = {
  "github.status": query(NoInput).answers<GitHubStatus>(),
  /** A new default takes the mark from the old one. */
  "github.markRepository": mutation(
    OneRepository.extend({ mark: GitHubRepositoryMark }),
  ).answers<null>(),
  "github.removeRepository": mutation(OneRepository).answers<null>(),
  /** Only one that a member removed: what GitHub took away comes back there. */
  "github.restoreRepository": mutation(OneRepository).answers<null>(),
};
