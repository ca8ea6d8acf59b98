import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default defineFeature({
  id: "conversation",
  slot: "main",
  routes: ["session"],
  Component: lazy(() => import("./conversation-screen.tsx")),
});
