import type { ConversationItem } from "@quillmere/ui/conversation/fold/item.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { useCallback, useEffect, useMemo, useState } from "react";
import type { DesktopApi } from "../../lib/procedures.ts";

/** Everybody that a thread names, in the order in which they first appear. */
function actorsOf(items: readonly ConversationItem[]): string[] {
  const actors = new Set<string>();
  for (const item of items) {
    const actor = actorOf(item);
    if (actor) actors.add(actor);
  }
  return [...actors];
}

function actorOf(item: ConversationItem): string | null | undefined {
  switch (item.kind) {
    case "message":
    case "notice":
      return item.actorPrincipalId;
    case "question":
      return item.answeredBy;
    case "permission":
      return item.answer?.actorPrincipalId;
    case "activity":
    case "plan":
      return undefined;
  }
}

const NOBODY: ReadonlyMap<string, string> = new Map();

/** What everybody was called in the threads before, until this one has its answer. */
const lastNames = new WeakMap<DesktopApi, ReadonlyMap<string, string>>();

/** Looks up the names of a thread, each once. The reader is "You". */
export function useNames(
  api: DesktopApi,
  items: readonly ConversationItem[],
  meId: string | undefined,
): (id: string) => string | undefined {
  const [names, setNames] = useState(NOBODY);
  const wanted = useMemo(() => actorsOf(items).filter((id) => !names.has(id)), [items, names]);
  const key = wanted.join(",");
  useEffect(() => {
    if (key === "") return;
    const ids = key.split(",");
    let isWanted = true;
    api.query("terminal.names", { ids }).then(
      (found) => {
        if (!isWanted) return;
        const named = ids.map((id): [string, string] => [id, found[id] ?? "Someone"]);
        setNames((known) => new Map([...known, ...named]));
        lastNames.set(api, new Map([...(lastNames.get(api) ?? NOBODY), ...named]));
      },
      // The same names are asked for again once the thread names somebody else.
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [api, key]);
  return useCallback(
    (id) => (id === meId ? "You" : (names.get(id) ?? lastNames.get(api)?.get(id))),
    [api, names, meId],
  );
}

/** The names of the person's own machines. */
export function useMachineNames(api: DesktopApi): (runtimeId: string) => string | undefined {
  const { data: machines } = useScreenData(() => api.query("runtimes.mine"), "machines");
  return useCallback(
    (id) => machines?.find(({ runtimeId }) => runtimeId === id)?.name ?? undefined,
    [machines],
  );
}
