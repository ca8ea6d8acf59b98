import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default [
  defineFeature({
    id: "teams",
    slot: "main",
    routes: ["teams"],
    Component: lazy(() => import("./teams-screen.tsx")),
  }),
  defineFeature({
    id: "team",
    slot: "main",
    routes: ["team"],
    Component: lazy(() => import("./team-screen.tsx")),
  }),
];
