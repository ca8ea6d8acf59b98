import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default defineFeature({
  id: "issues",
  slot: "main",
  routes: ["issues"],
  Component: lazy(() => import("./issues-screen.tsx")),
});
