import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default defineFeature({
  id: "make-team",
  slot: "main",
  routes: ["make-team"],
  Component: lazy(() => import("./make-team-screen.tsx")),
});
