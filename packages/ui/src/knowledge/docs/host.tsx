import { createContext, type ReactNode, useContext } from "react";
import type { DocsApi } from "./api.ts";
import type { DocStreamConnect } from "./stream.ts";

/** All that a doc's surfaces need of the app around them. */
export interface DocsHost {
  api: DocsApi;
  /** Opens the live stream of a doc. */
  connect: DocStreamConnect;
  /** An address that leads to a page of the app from outside; nothing where there is none. */
  linkTo?: (path: string) => string | undefined;
  navigation: {
    /** Takes a page's path, such as "/issues/…". */
    open: (path: string) => void;
    /** The screen around reads its data anew. */
    refresh: () => void;
  };
}

const DocsHostContext = createContext<DocsHost | undefined>(undefined);

export function DocsHostProvider({ host, children }: { host: DocsHost; children: ReactNode }) {
  return <DocsHostContext value={host}>{children}</DocsHostContext>;
}

let fallback: DocsHost | undefined;

/** The host of every surface in the window that no provider is around. */
export function registerDocsHost(host: DocsHost): void {
  fallback = host;
}

export function useDocsHost(): DocsHost {
  const host = useContext(DocsHostContext) ?? fallback;
  if (!host) {
    throw new Error("A doc surface needs a DocsHostProvider (or a registered fallback).");
  }
  return host;
}
