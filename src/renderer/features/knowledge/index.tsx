import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";
import { LeftDocEdits } from "./left-edits.tsx";

export default [
  defineFeature({
    id: "knowledge",
    slot: "main",
    routes: ["knowledge"],
    Component: lazy(() => import("./knowledge-screen.tsx")),
  }),
  defineFeature({
    id: "doc",
    slot: "main",
    routes: ["doc"],
    Component: lazy(() => import("./doc-screen.tsx")),
  }),
  // The one slot that stands whatever is open.
  defineFeature({
    id: "left-doc-edits",
    slot: "topBarActions",
    order: 1001,
    Component: LeftDocEdits,
  }),
];
