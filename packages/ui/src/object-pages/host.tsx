import type {
  Contract,
  PathAnswer,
  PathInput,
  PathOf,
} from "@quillmere/schema/procedures/contract.ts";
import { type ComponentType, createContext, type ReactNode, useContext } from "react";
import type { MenuEntry } from "../menus/entries.ts";
import type { SettingsResult } from "../settings/settings-result.ts";

type ObjectPath = PathOf<Contract, "mutation"> & `${"projects" | "teams"}.${string}`;

/** How the pages of projects and teams write and navigate. */
export interface ObjectHost {
  /** One write. It never rejects. */
  write: <Path extends ObjectPath>(
    path: Path,
    input: PathInput<Contract, Path>,
  ) => Promise<SettingsResult<PathAnswer<Contract, Path>>>;
  /** Goes to an in-app address. */
  push: (href: string) => void;
  /** Reads again what the page shows. */
  refresh: () => void;
  /** Begins the menu of what has the address. */
  openEntries?: (href: string) => MenuEntry[];
  /** Draws a row in a menu of the app's own. */
  RowMenu?: ComponentType<{ target: RowTarget; children: ReactNode }>;
  /** Hears the title of the page. */
  TabTitle?: ComponentType<{ title: string }>;
}

interface ListedObject {
  entityId: string;
  name: string;
  archived: boolean;
  /** The tracker that a project is synced from. */
  provider?: string | null;
}

export interface RowTarget {
  kind: "project" | "team";
  row: ListedObject;
}

const nowhere: ObjectHost = {
  write: async () => ({ ok: false, error: "This screen cannot save here." }),
  push: () => {},
  refresh: () => {},
};

const ObjectHostContext = createContext(nowhere);

export function ObjectHostProvider({ host, children }: { host: ObjectHost; children: ReactNode }) {
  return <ObjectHostContext value={host}>{children}</ObjectHostContext>;
}

export const useObjectHost = (): ObjectHost => useContext(ObjectHostContext);

export function HostTabTitle({ title }: { title: string }) {
  const { TabTitle } = useObjectHost();
  return TabTitle && <TabTitle title={title} />;
}
