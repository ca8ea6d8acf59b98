import { defineFeature } from "../../shell/feature.ts";
import { lazyAfterFrame } from "../../shell/lazy.tsx";

export default defineFeature({
  id: "palette",
  slot: "topBarActions",
  order: 0,
  Component: lazyAfterFrame(() => import("./palette.tsx")),
});
