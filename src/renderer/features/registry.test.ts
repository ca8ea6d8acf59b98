import { ROUTE_KINDS } from "@quillmere/schema/places.ts";
import { expect, test } from "vitest";
import { featuresFor } from "../shell/feature.ts";
import { features } from "./registry.ts";

test("every place has its screen, and one alone", () => {
  const claimed = featuresFor(features, "main").flatMap(({ routes = [] }) => routes);
  expect(claimed.toSorted()).toEqual(ROUTE_KINDS.toSorted());
});
