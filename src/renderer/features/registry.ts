import { warn } from "../lib/log.ts";
import { collectFeatures } from "../shell/feature.ts";

/** Every screen and helper of the window: each folder here with an `index.tsx` announces its own. */
export const features = collectFeatures(import.meta.glob("./*/index.tsx", { eager: true }), warn);
