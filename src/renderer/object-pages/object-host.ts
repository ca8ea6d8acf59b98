/*
 * Builds the host object through which the shared object pages save, follow links, refresh and
 * name their tab in this window. A failed write comes back as a value with a sentence to show, so
 * its caller checks ok instead of catching.
 */
import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import type { ObjectHost } from "@quillmere/ui/object-pages/host.tsx";
import { useMemo } from "react";
import { openHref, useDesktopOpenEntries } from "../lib/open-entries.ts";
import { useApi, useBridge, useNavigate, useTabTitle } from "../shell/shell-context.ts";

/** How the pages of projects and teams write and navigate in this window. */
export function useDesktopObjectHost(refresh: () => void): ObjectHost {
  const api = useApi();
  const bridge = useBridge();
  const navigate = useNavigate();
  const openEntries = useDesktopOpenEntries();
  // The host keeps its identity until one of the listed inputs changes. A caller that passes a new
  // refresh on each render gets a new host each time.
  return useMemo(
    () => ({
      write: async (path, input) => {
        try {
          return { ok: true, data: await api.mutate(path, input) };
        } catch (failure) {
          return { ok: false, error: ipcSentence(failure, "Quillmere could not save this.") };
        }
      },
      push: (href) => openHref(href, { navigate, bridge }),
      refresh,
      openEntries,
      TabTitle,
    }),
    [api, bridge, navigate, refresh, openEntries],
  );
}

function TabTitle({ title }: { title: string }) {
  useTabTitle({ title });
  return null;
}
