import type { TrackerEntry } from "@quillmere/schema/procedures/integrations.ts";
import { type ConnectBanner, ConnectBannerLine } from "./connect-banner.tsx";
import { ConnectedTracker } from "./tracker-card.tsx";
import { ConnectWithConsent, ConnectWithKey } from "./tracker-connect.tsx";
import type { TrackerWrites } from "./tracker-writes.ts";

export interface TrackersPanelProps extends TrackerWrites {
  entries: readonly TrackerEntry[];
  now: number;
  /** Above the trackers. */
  banner?: ConnectBanner;
}

/** The trackers that the workspace syncs from, and those that it could. */
export function TrackersPanel({ entries, now, banner, ...writes }: TrackersPanelProps) {
  const cards = entries.map((entry) => {
    const { id, connected, connection, status, oauth } = entry;
    if (connected && connection && status) {
      return (
        <ConnectedTracker
          key={id}
          entry={entry}
          connection={connection}
          status={status}
          now={now}
          {...writes}
        />
      );
    }
    return oauth ? (
      <ConnectWithConsent key={id} entry={entry} oauth={oauth} onOpenWeb={writes.onOpenWeb} />
    ) : (
      <ConnectWithKey key={id} entry={entry} onConnect={writes.onConnect} />
    );
  });
  return (
    <>
      {banner && <ConnectBannerLine {...banner} />}
      {cards}
    </>
  );
}
