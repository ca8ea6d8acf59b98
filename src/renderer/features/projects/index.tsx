import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default [
  defineFeature({
    id: "projects",
    slot: "main",
    routes: ["projects"],
    Component: lazy(() => import("./projects-screen.tsx")),
  }),
  defineFeature({
    id: "project",
    slot: "main",
    routes: ["project"],
    Component: lazy(() => import("./project-screen.tsx")),
  }),
];
