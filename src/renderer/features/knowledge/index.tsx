import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default [
  defineFeature({
    id: "knowledge",
    slot: "main",
    routes: ["knowledge"],
    Component: lazy(() => import("./knowledge-screen.tsx")),
  }),
  defineFeature({
    id: "doc",
    slot: "main",
    routes: ["doc"],
    Component: lazy(() => import("./doc-screen.tsx")),
  }),
];
