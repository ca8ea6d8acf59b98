import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default defineFeature({
  id: "commit",
  slot: "main",
  routes: ["commit"],
  Component: lazy(() => import("./commit-view.tsx")),
});
