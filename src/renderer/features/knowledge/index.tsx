import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default [
  defineFeature({
    id: "knowledge",
    slot: "main",
    routes: ["knowledge"],
    Component: lazy(() => import("./knowledge-screen.tsx")),
  }),
];
