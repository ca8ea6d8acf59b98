import { repositoryKey } from "@quillmere/schema/repository.ts";
import type { WriteContext } from "../context.ts";
import { githubStatus } from "../github/status.ts";
import {
  type KnownRepository,
  repositoriesOnGitHub,
} from "../read-models/connected-repositories.ts";
import { hostedOnly, notFound, Refusal } from "../refusal.ts";
import type { Router } from "./router.ts";

export const githubRouter: Router = {
  reader: {
    "github.status": githubStatus,
  },
  writer: {
    "github.markRepository": (context, { fullName, mark }) => {
      const known = repositoryNamed(context, fullName);
      context.append("quillmere.github.repository_marked", { fullName: known.fullName, mark });
      return null;
    },
    "github.removeRepository": (context, { fullName }) => {
      const known = repositoryNamed(context, fullName);
      if (known.standing === "removed") return null;
      context.append("quillmere.github.repository_removed", { fullName: known.fullName });
      return null;
    },
    "github.restoreRepository": (context, { fullName }) => {
      const { standing, stands, came, ...known } = repositoryNamed(context, fullName);
      if (standing === "connected") return null;
      if (standing !== "removed" || stands.payload.byGitHub) {
        throw new Refusal("PRECONDITION_FAILED", "Only GitHub can bring this repository back.");
      }
      const { repositoryId, nodeId, installationId, private: isPrivate } = came?.payload ?? {};
      context.append("quillmere.github.repository_connected", {
        fullName: known.fullName,
        repositoryId,
        nodeId,
        installationId,
        private: isPrivate,
        via: "restored",
      });
      return null;
    },
  },
};

function repositoryNamed({ sql, workspace }: WriteContext, fullName: string): KnownRepository {
  if (workspace.side === "local") throw hostedOnly();
  const key = repositoryKey(fullName);
  const known = repositoriesOnGitHub(sql).find((one) => repositoryKey(one.fullName) === key);
  if (!known || known.standing === "gone") throw notFound();
  return known;
}
