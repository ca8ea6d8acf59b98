import { z } from "zod";
import { mutation, NoInput, query, typedText } from "./procedure.ts";

export interface TrackerConnection {
  /** The tracker's own workspace that the credential belongs to. */
  account?: { name: string };
  /** The one team that is synced; without it every public one is. */
  scope: { teamKey?: unknown; scopeKey?: unknown };
  credentialKind?: "api_key" | "oauth";
  /** The end of the key. */
  credentialHint?: string;
}

export interface TrackerSyncStatus {
  running: boolean;
  progress?: { done: number; total?: number };
  ok: boolean;
  /** After repeated failures no sync runs until then. */
  breakerOpenUntil?: string;
  lastError?: string;
  neverSynced: boolean;
  lastSuccessAt?: string;
  itemsCreated: number;
  itemsUpdated: number;
  /** Whether the tracker tells of changes by itself. */
  live: { registered: boolean; lastDeliveryAt?: string; error?: string };
  /** Private teams, whose issues would become visible to everyone here. */
  skippedScopes: { name: string }[];
}

interface ScopeAsked {
  scope: string;
  purpose: string;
}

/** A tracker that the workspace has connected, or could. */
export interface TrackerEntry {
  id: string;
  displayName: string;
  /** What connecting it brings. */
  summary: string;
  connected: boolean;
  /** It connects on its own consent screen. */
  oauth?: {
    available: boolean;
    unavailableReason: string;
    scopes: ScopeAsked[];
    writeScopes?: ScopeAsked[];
  };
  credentialLabel: string;
  scopeLabel?: string;
  credentialHelpUrl?: string;
  webhookUrl?: string;
  /** Whether issues saved here are written there; absent: the tracker decides by the key. */
  writable?: boolean;
  connection?: TrackerConnection;
  status?: TrackerSyncStatus;
}

/** What became of the workspace's own issues, or would. */
export interface NativeMoveReport {
  results: {
    outcome: "would_move" | "moved" | "skipped" | "failed";
    ref: string;
    reason?: string;
  }[];
  moved: number;
}

const provider = z.string().min(1).max(64);

export const integrationProcedures = {
  /** In the order of the cards. */
  "integrations.list": query(NoInput).answers<TrackerEntry[]>(),
  /** The key is tried before it is kept. */
  "integrations.connect": mutation(
    z.object({ provider, credential: typedText(500, "The key"), scope: z.string().optional() }),
  ).answers<null>(),
  /** Begins a sync; `full` reads everything again. */
  "integrations.resync": mutation(z.object({ provider, full: z.boolean() })).answers<null>(),
  /** What was synced stays. */
  "integrations.disconnect": mutation(z.object({ provider })).answers<null>(),
  "integrations.moveNativeIssues": mutation(
    z.object({ dryRun: z.boolean() }),
  ).answers<NativeMoveReport>(),
};
