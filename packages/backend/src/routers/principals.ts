/*
 * Tells callers who they are, and which principals and workspaces they know. Without a
 * `memberships` port the list of workspaces is empty.
 */
import { allPrincipals } from "../read-models/rosters.ts";
import type { Router } from "./router.ts";

export const principalsRouter: Router = {
  main: {
    "principals.me": ({ caller: { principalId, formerIds } }) => ({ principalId, formerIds }),
    "principals.workspaces": ({ ports, ...from }, input) =>
      ports.memberships?.["principals.workspaces"](input, from) ?? { workspaces: [] },
  },
  reader: {
    "principals.list": allPrincipals,
  },
};
