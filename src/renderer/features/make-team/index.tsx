import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";
import { GoOnWithTeam } from "./go-on-with-team.ts";

export default [
  defineFeature({
    id: "make-team",
    slot: "main",
    routes: ["make-team"],
    Component: lazy(() => import("./make-team-screen.tsx")),
  }),
  // In the title bar's slot, so that it works on every screen.
  defineFeature({
    id: "go-on-with-team",
    slot: "topBarActions",
    order: 1002,
    Component: GoOnWithTeam,
  }),
];
