import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";

export default defineFeature({
  id: "palette",
  slot: "topBarActions",
  order: 0,
  Component: lazy(() => import("./palette.tsx")),
});
