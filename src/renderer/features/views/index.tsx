import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default [
  defineFeature({
    id: "views",
    slot: "main",
    routes: ["views"],
    Component: lazy(() => import("./views-screen.tsx")),
  }),
  defineFeature({
    id: "view",
    slot: "main",
    routes: ["view"],
    Component: lazy(() => import("./view-screen.tsx")),
  }),
];
