import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";
import { NeedsYouStepper } from "./needs-you-stepper.ts";

export default [
  defineFeature({
    id: "home",
    slot: "main",
    routes: ["home"],
    Component: lazy(() => import("./home.tsx")),
  }),
  // In the title bar's slot, so that its commands work on every screen.
  defineFeature({
    id: "needs-you-stepper",
    slot: "topBarActions",
    order: 0,
    Component: NeedsYouStepper,
  }),
];
