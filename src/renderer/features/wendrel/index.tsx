import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default defineFeature({
  id: "wendrel",
  slot: "main",
  routes: ["wendrel"],
  Component: lazy(() => import("./wendrel-screen.tsx")),
});
