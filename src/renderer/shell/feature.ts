import type { Route, RouteKind } from "@quillmere/schema/places.ts";
import type { Part } from "./lazy.tsx";

/** Where a feature stands: in the main panel, in the sidebar, or in the title bar for as long as the window lives. */
export type FeatureSlot = "main" | "sidebar" | "topBarActions";

export interface Feature {
  id: string;
  slot: FeatureSlot;
  /** The kinds of places that a main feature shows. */
  routes?: readonly RouteKind[];
  /** Gets no properties: it reads everything through the hooks of `shell-context.ts`. */
  Component: Part;
  /** Ascending within a slot; 100 when left out. */
  order?: number;
}

/** Declares a feature; the default export of a feature's `index.tsx` is one or a list of them. */
export const defineFeature = (feature: Feature): Feature => feature;

const DEFAULT_ORDER = 100;

/** The features of all modules, by their order, then by path. What is no feature is left out. */
export function collectFeatures(
  modules: Record<string, unknown>,
  warn: (line: string) => void,
): Feature[] {
  const paths = Object.keys(modules).toSorted();
  const features: Feature[] = [];
  for (const path of paths) {
    const entries = [defaultExportOf(modules[path])].flat().filter((entry) => entry !== undefined);
    if (entries.length === 0) warn(`desktop: ${path} has no default-exported feature`);
    for (const entry of entries) {
      if (!isFeature(entry)) {
        warn(`desktop: ${path} exports something that is not a feature`);
      } else if (features.some(({ id }) => id === entry.id)) {
        warn(`desktop: duplicate feature id "${entry.id}" in ${path}; keeping the first`);
      } else {
        features.push(entry);
      }
    }
  }
  return features.toSorted((one, other) => orderOf(one) - orderOf(other));
}

const orderOf = ({ order = DEFAULT_ORDER }: Feature) => order;

function defaultExportOf(module: unknown): unknown {
  const isModule = typeof module === "object" && module !== null && "default" in module;
  return isModule ? module.default : undefined;
}

function isFeature(entry: unknown): entry is Feature {
  if (typeof entry !== "object" || entry === null) return false;
  return "id" in entry && typeof entry.id === "string" && "Component" in entry && !!entry.Component;
}

export const featuresFor = (features: readonly Feature[], slot: FeatureSlot): Feature[] =>
  features.filter((feature) => feature.slot === slot);

/** The screen of a place; nothing when no feature claims it. */
export const mainFeatureFor = (features: readonly Feature[], route: Route): Feature | undefined =>
  featuresFor(features, "main").find(({ routes }) => routes?.includes(route.kind));
