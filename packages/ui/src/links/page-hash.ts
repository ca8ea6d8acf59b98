import { useSyncExternalStore } from "react";
import { decoded } from "./hrefs.ts";

/** What stands behind the "#" of the page's own address, decoded; empty without any. */
export const usePageHash = (): string => decoded(useSyncExternalStore(onHash, readHash));

/** Replaces the fragment, "#" included, without a step in the page's history. */
export function writePageHash(hash: string): void {
  const { pathname, search } = location;
  try {
    history.replaceState(history.state, "", `${pathname}${search}${hash}`);
  } catch {
    // Browsers refuse it when it happens too often. The page shows the same without it.
  }
}

const readHash = () => location.hash.slice(1);

function onHash(changed: () => void): () => void {
  window.addEventListener("hashchange", changed);
  return () => window.removeEventListener("hashchange", changed);
}
