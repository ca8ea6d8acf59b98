import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default defineFeature({
  id: "shared-session",
  slot: "main",
  routes: ["shared-session"],
  Component: lazy(() => import("./shared-session-screen.tsx")),
});
