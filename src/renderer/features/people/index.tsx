import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default [
  defineFeature({
    id: "people",
    slot: "main",
    routes: ["people"],
    Component: lazy(() => import("./people-screen.tsx")),
  }),
  defineFeature({
    id: "person",
    slot: "main",
    routes: ["person"],
    Component: lazy(() => import("./person-screen.tsx")),
  }),
];
