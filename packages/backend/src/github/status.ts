import type { GitHubRepositoryRow, GitHubStatus } from "@quillmere/schema/procedures/github.ts";
import { repositoryKey } from "@quillmere/schema/repository.ts";
import type { ReadContext } from "../read-context.ts";
import {
  installations,
  type KnownRepository,
  repositoriesOnGitHub,
} from "../read-models/connected-repositories.ts";
import { namesIn } from "../read-models/names.ts";

const ON_LOCAL = "GitHub is connected to a hosted workspace.";

/** Names that say so themselves, until a member marks the repository otherwise. */
const SAMPLE_NAME = /(?:^|[-_.])(?:demo|sample|example)s?(?:$|[-_.])/i;

/** How the workspace stands with GitHub: where its app is installed, and what it may open there. */
export function githubStatus(context: ReadContext): GitHubStatus {
  const { sql, workspace } = context;
  const isLocal = workspace.side === "local";
  const installed = isLocal ? [] : installations(sql);
  return {
    available: !isLocal,
    unavailableReason: isLocal ? ON_LOCAL : "",
    contents: installed.some(({ contents }) => contents === "write") ? "write" : "read",
    sandboxEgress: null,
    installations: installed.map(({ installationId, account: { login, type } }) => ({
      installationId,
      account: { login },
      manageUrl: manageUrl(installationId, login, type),
    })),
    repositories: isLocal ? [] : repositoryRows(context),
  };
}

function manageUrl(installationId: number, login: string, type: string): string {
  const owner = type === "Organization" ? `organizations/${encodeURIComponent(login)}/` : "";
  return `https://github.com/${owner}settings/installations/${installationId}`;
}

function repositoryRows(context: ReadContext): GitHubRepositoryRow[] {
  const known = repositoriesOnGitHub(context.sql);
  const byKey = new Map(known.map((one) => [repositoryKey(one.fullName), one]));
  const defaults = known.filter(({ mark }) => mark?.payload.mark === "default");
  // A new default takes the mark from the old one.
  const [latest] = defaults.sort((a, b) => ((a.mark?.at ?? "") < (b.mark?.at ?? "") ? 1 : -1));
  const names = namesIn(context);
  return known.flatMap((one) => {
    if (one.standing === "gone") return [];
    const came = arrivalOf(one, byKey) ?? one.stands;
    const { fullName, standing, stands, mark } = one;
    const isRemoved = standing === "removed";
    const { byGitHub = false, gitHubChange } = stands.payload;
    const payload = "via" in came.payload || "addedByLogin" in came.payload ? came.payload : {};
    const { via = "github", connectedByLogin, addedByLogin, private: isPrivate } = payload;
    const login = connectedByLogin ?? addedByLogin;
    return {
      fullName,
      connected: standing === "connected",
      available: standing === "added",
      private: isPrivate ?? false,
      connectedAt: came.at,
      ...(via !== "operator" &&
        standing !== "added" && { connectedBy: { name: names.get(came.by) } }),
      ...(login && { connectedByLogin: login }),
      via,
      isDefault: one === latest,
      sample: mark ? mark.payload.mark === "sample" : SAMPLE_NAME.test(nameOf(fullName)),
      removedByGitHub: isRemoved && byGitHub,
      ...(isRemoved && { removedAt: stands.at, removedBy: { name: names.get(stands.by) } }),
      ...(isRemoved && gitHubChange && { removedOnGitHub: gitHubChange }),
    };
  });
}

/** How the repository came to the team: if it was renamed since, that is told of its old name. */
function arrivalOf(
  repository: KnownRepository,
  byKey: ReadonlyMap<string, KnownRepository>,
): KnownRepository["came"] {
  const seen = new Set<KnownRepository>();
  let at: KnownRepository | undefined = repository;
  while (at && !at.came && !seen.has(at)) {
    seen.add(at);
    at = byKey.get(repositoryKey(at.stands.payload.from ?? ""));
  }
  return at?.came;
}

const nameOf = (fullName: string): string => fullName.slice(fullName.indexOf("/") + 1);
