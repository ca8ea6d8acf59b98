import { useNow } from "@quillmere/ui/format/time.tsx";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { GitHubPanel } from "@quillmere/ui/settings/github-panel.tsx";
import { SectionData } from "@quillmere/ui/settings/section-data.tsx";
import { SettingsSectionBlock } from "@quillmere/ui/settings/settings-rows.tsx";
import { TrackersPanel } from "@quillmere/ui/settings/trackers-panel.tsx";
import { useEffect, useMemo, useRef } from "react";
import { quietly } from "../../lib/quietly.ts";
import { useApi, useBridge } from "../../shell/shell-context.ts";
import { FRESH_MS, useSection } from "./use-section.ts";
import { settingsWrites } from "./writes.ts";

/** While a tracker syncs, its card counts along. */
const SYNC_PACE_MS = 2_000;

const GITHUB_UNREADABLE = {
  available: false,
  unavailableReason: "GitHub's connection could not be read just now. Try again in a moment.",
  contents: "read",
  sandboxEgress: null,
  installations: [],
  repositories: [],
} as const;

/** The code and the trackers outside. Neither waits for the other. */
export function Integrations() {
  const api = useApi();
  const { shell } = useBridge();
  const now = useNow();
  const github = useSection("github", () =>
    api
      .query("github.status")
      .catch(() => ({ ...GITHUB_UNREADABLE, installations: [], repositories: [] })),
  );
  const trackers = useScreenData(() => api.query("integrations.list"), "trackers", {
    freshMs: FRESH_MS,
    pace: ({ value }) => (value?.some(({ status }) => status?.running) ? SYNC_PACE_MS : undefined),
  });
  const isSyncing = trackers.data?.some(({ status }) => status?.running) ?? false;
  useEnd(isSyncing, github.reload);

  const reloads = [github.reload, trackers.reload] as const;
  const writes = useMemo(
    () => settingsWrites(api, () => Promise.all(reloads.map((reload) => reload()))),
    [api, ...reloads],
  );
  const openWeb = (path: string) => quietly(shell.openInBrowser(path));
  return (
    <>
      <SettingsSectionBlock
        title="Code"
        detail="The repositories agents may open in cloud sessions."
      >
        <SectionData from={github} title="GitHub" isHeaded>
          {(status) => (
            <GitHubPanel
              status={status}
              now={now}
              onMark={writes.markRepository}
              onRemove={writes.removeRepository}
              onRestore={writes.restoreRepository}
              onOpenWeb={openWeb}
            />
          )}
        </SectionData>
      </SettingsSectionBlock>
      <SettingsSectionBlock
        title="Integrations"
        detail="Trackers this workspace syncs from. Issues, projects and comments arrive here and stay current."
      >
        <SectionData from={trackers} title="Integrations" isHeaded>
          {(entries) => (
            <TrackersPanel
              entries={entries}
              now={now}
              onConnect={writes.connectTracker}
              onResync={writes.resyncTracker}
              onDisconnect={writes.disconnectTracker}
              onMove={writes.moveNativeIssues}
              onOpenWeb={openWeb}
            />
          )}
        </SectionData>
      </SettingsSectionBlock>
    </>
  );
}

/** Tells once that something which went on has ended. */
function useEnd(isOn: boolean, onEnd: () => Promise<void>): void {
  const wasOn = useRef(isOn);
  useEffect(() => {
    if (wasOn.current && !isOn) void onEnd();
    wasOn.current = isOn;
  }, [isOn, onEnd]);
}
