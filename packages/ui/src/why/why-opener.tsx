import { createContext, type ReactNode, useContext } from "react";

/** Opens the sessions behind a commit, a pull request or a line such as "src/a.ts:12". */
export type OpenWhy = (target: string, root?: string | null) => void;

/** Null where a page offers none: then the controls that would call it are not drawn. */
const WhyOpenerContext = createContext<OpenWhy | null>(null);

export function WhyOpener({ onOpen, children }: { onOpen: OpenWhy | null; children: ReactNode }) {
  return <WhyOpenerContext value={onOpen}>{children}</WhyOpenerContext>;
}

export const useWhyOpener = () => useContext(WhyOpenerContext);
