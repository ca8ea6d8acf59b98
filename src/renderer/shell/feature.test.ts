import { expect, test } from "vitest";
import { collectFeatures, type Feature, featuresFor, mainFeatureFor } from "./feature.ts";

const feature = (id: string, rest: Partial<Feature> = {}): Feature => ({
  id,
  slot: "main",
  Component: () => null,
  ...rest,
});

test("features stand by order, then by path, and what is none is left out with a word", () => {
  const warnings: string[] = [];
  const modules = {
    "./teams/index.tsx": {
      default: [feature("teams", { routes: ["teams"] }), feature("team", { routes: ["team"] })],
    },
    "./palette/index.tsx": { default: feature("palette", { slot: "topBarActions", order: 0 }) },
    "./late/index.tsx": { default: feature("late", { slot: "topBarActions", order: 1_000 }) },
    "./broken/index.tsx": { default: [{ id: "broken" }, 7] },
    "./empty/index.tsx": {},
    "./views/index.tsx": { default: feature("teams", { routes: ["people"] }) },
  };
  const features = collectFeatures(modules, (line) => warnings.push(line));
  expect(features.map(({ id }) => id)).toEqual(["palette", "teams", "team", "late"]);
  expect(warnings).toEqual([
    "desktop: ./broken/index.tsx exports something that is not a feature",
    "desktop: ./broken/index.tsx exports something that is not a feature",
    "desktop: ./empty/index.tsx has no default-exported feature",
    'desktop: duplicate feature id "teams" in ./views/index.tsx; keeping the first',
  ]);
  expect(featuresFor(features, "topBarActions").map(({ id }) => id)).toEqual(["palette", "late"]);
  expect(mainFeatureFor(features, { kind: "team", id: "t1" })?.id).toBe("team");
  expect(mainFeatureFor(features, { kind: "people" })).toBeUndefined();
});
