import { defineFeature } from "../../shell/feature.ts";
import { Palette } from "./palette.tsx";

export default defineFeature({
  id: "palette",
  slot: "topBarActions",
  order: 0,
  Component: Palette,
});
