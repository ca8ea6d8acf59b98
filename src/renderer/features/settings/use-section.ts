import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";

/** Going from section to section reads nothing again within this time. */
export const FRESH_MS = 30_000;

export const useSection = <Value>(key: string, load: () => Promise<Value>) =>
  useScreenData(load, key, { freshMs: FRESH_MS });
