import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default defineFeature({
  id: "issue",
  slot: "main",
  routes: ["issue"],
  Component: lazy(() => import("./issue-screen.tsx")),
});
