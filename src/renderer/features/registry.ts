import { warn } from "../lib/log.ts";
import { collectFeatures, type Feature, loadModules } from "../shell/feature.ts";

/** Every screen and helper of the window: each folder here with an `index.tsx` announces its own. */
export async function loadFeatures(): Promise<Feature[]> {
  return collectFeatures(await loadModules(import.meta.glob("./*/index.tsx"), warn), warn);
}
