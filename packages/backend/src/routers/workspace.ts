import { membershipsOf } from "../ports.ts";
import { workspaceProfile } from "../workspace/profile.ts";
import { setupStatus } from "../workspace/setup-status.ts";
import type { Router } from "./router.ts";

export const workspaceRouter: Router = {
  main: {
    "workspace.get": workspaceProfile,
    "workspace.setup": setupStatus,
    "workspace.members": (context, input) =>
      membershipsOf(context.ports)["workspace.members"](input, context),
    "workspace.invite": (context, input) =>
      membershipsOf(context.ports)["workspace.invite"](input, context),
    "workspace.revokeInvitation": (context, input) =>
      membershipsOf(context.ports)["workspace.revokeInvitation"](input, context),
    "workspace.rename": async (context, input) => {
      const renamed = await membershipsOf(context.ports)["workspace.rename"](input, context);
      await context.append("quillmere.workspace.renamed", renamed);
      return renamed;
    },
  },
  writer: {
    "workspace.finishSetup": (context) => {
      context.append("quillmere.workspace.setup_done", {});
      return { finishedAt: new Date(context.now).toISOString() };
    },
  },
};
