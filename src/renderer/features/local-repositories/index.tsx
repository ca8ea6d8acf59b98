import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default defineFeature({
  id: "local-repositories",
  slot: "main",
  routes: ["local-repositories"],
  Component: lazy(() => import("./local-repositories-screen.tsx")),
});
