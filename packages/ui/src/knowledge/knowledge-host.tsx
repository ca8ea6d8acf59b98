import type { DecisionRow } from "@quillmere/schema/procedures/issues.ts";
import type { MemorySlots } from "@quillmere/schema/procedures/memory.ts";
import { createContext, type ReactNode, useContext, useMemo } from "react";
import { webLink } from "../links/hrefs.ts";
import type { MenuEntry } from "../menus/entries.ts";
import { openEntriesFor } from "../menus/open-entries.ts";

export interface LogPage {
  /** The newest first. */
  entries: DecisionRow[];
  nextCursor: string | null;
}

/** What Knowledge asks of the app around it. */
export interface KnowledgeHost {
  open: (path: string) => void;
  openInNewTab?: (path: string) => void;
  /** Reads the whole screen anew. */
  refresh: () => void;
  /** The first entries of the menu on something with an address. */
  openEntries?: (path: string) => MenuEntry[];
  /** One page of an issue's decisions; null asks for the first. */
  readDecisionLog?: (issueId: string, cursor: string | null) => Promise<LogPage>;
}

interface NewDoc {
  title: string;
  teamEntityId?: string;
  projectEntityId?: string;
}

/** Every write rejects with a sentence for the person when it is refused. */
export interface KnowledgeWrites {
  createDoc: (doc: NewDoc) => Promise<{ entityId: string }>;
  archiveDoc: (entityId: string) => Promise<unknown>;
  deleteDoc: (entityId: string) => Promise<unknown>;
  /** Asks for the sessions that are older than memory. */
  readMemoryHistory: () => Promise<unknown>;
  setUpMemory: (slots: MemorySlots) => Promise<unknown>;
}

interface Knowledge {
  host: KnowledgeHost & Required<Pick<KnowledgeHost, "openEntries">>;
  writes: KnowledgeWrites;
}

const withEntries = (host: KnowledgeHost): Knowledge["host"] => ({
  ...host,
  openEntries: host.openEntries ?? openEntriesFor({ open: host.open, linkFor: webLink }),
});

const nothingHere = () => Promise.reject(new Error("This is not available here."));

/** Without an app around it Knowledge can only be read, each place a page of its own. */
const KnowledgeContext = createContext<Knowledge>({
  host: withEntries({ open: (path) => location.assign(path), refresh: () => {} }),
  writes: {
    createDoc: nothingHere,
    archiveDoc: nothingHere,
    deleteDoc: nothingHere,
    readMemoryHistory: nothingHere,
    setUpMemory: nothingHere,
  },
});

export interface KnowledgeHostProviderProps {
  host: KnowledgeHost;
  writes: KnowledgeWrites;
  children: ReactNode;
}

export function KnowledgeHostProvider({ host, writes, children }: KnowledgeHostProviderProps) {
  const knowledge = useMemo(() => ({ host: withEntries(host), writes }), [host, writes]);
  return <KnowledgeContext value={knowledge}>{children}</KnowledgeContext>;
}

export const useKnowledge = () => useContext(KnowledgeContext);
