import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";
import { FirstRunGate } from "./first-run-gate.tsx";

export default [
  defineFeature({
    id: "setup",
    slot: "main",
    routes: ["setup"],
    Component: lazy(() => import("./setup-screen.tsx")),
  }),
  defineFeature({
    id: "first-run-gate",
    slot: "topBarActions",
    order: 1001,
    Component: FirstRunGate,
  }),
];
