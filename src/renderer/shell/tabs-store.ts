import { messageOf } from "@quillmere/schema/words.ts";
import type { TabsStore } from "@quillmere/ui/tabs/open-tabs.ts";
import { initialTabs, parseStored, type TabsState } from "@quillmere/ui/tabs/tab-set.ts";
import type { Bridge } from "../../shared/bridge.ts";

/** A corrupt set reads as none; a broken tab in it costs only itself. */
function readStoredTabs(value: unknown): TabsState | undefined {
  try {
    return parseStored(JSON.stringify(value));
  } catch {
    return undefined;
  }
}

export interface TabsStoreOptions {
  bridge: Pick<Bridge, "shell">;
  /** Of the shell state on screen: the background process drops a set of another one. */
  generation: () => number;
  log: (line: string) => void;
}

/** Keeps the tabs in the app's settings, one set for each workspace. */
export function desktopTabsStore({ bridge, generation, log }: TabsStoreOptions): TabsStore {
  return {
    load: () => loadTabs(bridge, log),
    save: (tabs) => {
      bridge.shell.setTabs(tabs, generation()).catch((failure: unknown) => {
        log(`[shell] tabs: could not save tabs: ${messageOf(failure)}`);
      });
    },
  };
}

/** Rejects when the saved set could not be asked for. */
export async function loadTabs(
  bridge: Pick<Bridge, "shell">,
  log: (line: string) => void,
): Promise<TabsState> {
  try {
    return readStoredTabs(await bridge.shell.getTabs()) ?? initialTabs();
  } catch (failure) {
    log(`[shell] tabs: could not read saved tabs: ${messageOf(failure)}`);
    throw failure;
  }
}

/** A window opened for one place shows only that, and never saves. */
export const passingTabsStore: TabsStore = { load: async () => initialTabs(), save: () => {} };
