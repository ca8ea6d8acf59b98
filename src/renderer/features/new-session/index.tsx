import { defineFeature } from "../../shell/feature.ts";
import { lazy, lazyAfterFrame } from "../../shell/lazy.tsx";

export default [
  defineFeature({
    id: "new-session-dialog",
    slot: "topBarActions",
    Component: lazyAfterFrame(() => import("./new-session-dialog.tsx")),
  }),
  // For tabs that were left at this place: while the dialog is there, every way leads to it.
  defineFeature({
    id: "dispatch",
    slot: "main",
    routes: ["new"],
    Component: lazy(() => import("./new-session-page.tsx")),
  }),
];
