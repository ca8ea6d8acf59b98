import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default defineFeature({
  id: "settings",
  slot: "main",
  routes: ["settings"],
  Component: lazy(() => import("./settings-screen.tsx")),
});
