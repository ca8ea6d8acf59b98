import { ROUTE_KINDS } from "@quillmere/schema/places.ts";
import { defineFeature } from "./feature.ts";
import { useRoute } from "./shell-context.ts";

/** For tests of the frame: every place that no other feature claims has an empty screen, "screen-home". */
export const emptyScreens = defineFeature({
  id: "empty-screens",
  slot: "main",
  order: 10_000,
  routes: ROUTE_KINDS,
  Component: () => <div data-testid={`screen-${useRoute().kind}`} />,
});
