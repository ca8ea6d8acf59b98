import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default defineFeature({
  id: "agents",
  slot: "main",
  routes: ["agents"],
  Component: lazy(() => import("./agents-screen.tsx")),
});
