import { membershipsOf } from "../ports.ts";
import type { Router } from "./router.ts";

export const localTeamsRouter: Router = {
  main: {
    "localTeams.accept": (context, input) =>
      membershipsOf(context.ports)["localTeams.accept"](input, context),
    "localTeams.create": (context, input) =>
      membershipsOf(context.ports)["localTeams.create"](input, context),
    "localTeams.invited": (context, input) =>
      membershipsOf(context.ports)["localTeams.invited"](input, context),
  },
};
