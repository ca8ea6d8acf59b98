import { defineFeature } from "../../shell/feature.ts";
import { GoOn } from "./go-on.ts";

// In the title bar's slot, so that it works on every screen.
export default defineFeature({
  id: "go-on",
  slot: "topBarActions",
  order: 1002,
  Component: GoOn,
});
