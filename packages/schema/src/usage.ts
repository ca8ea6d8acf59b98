import { z } from "zod";
import { CaptureHarness } from "./agent-launch.ts";

/** What was used. Each is told at most once a local day. */
export const USAGE_SOURCES = ["capture", "tui", "desktop", "mcp"] as const;
export const USAGE_CLIENTS = ["cli", "desktop"] as const;

/** What people did with the Local edition. */
export const USAGE_FEATURE_COUNTS = [
  "sessionsJoined",
  "steersSent",
  "forks",
  "gitPublishesOk",
  "teammateSessionsOpened",
  "recallsAnswered",
  "memoriesInjected",
] as const;

/** What went wrong: counted by kind, never with a message, a path or a stack. */
export const USAGE_FAILURE_KINDS = [
  "daemonRestart",
  "storeFenced",
  "storeDied",
  "relayDisconnect",
  "gitPublish",
  "update",
  "hook",
] as const;

/** The steps that a move of the Local store to Postgres can reach. */
export const USAGE_STORE_MOVE_OUTCOMES = [
  "started",
  "verified",
  "switched",
  "failed",
  "rolledBack",
] as const;

export const USAGE_STORE_MOVE_REASONS = [
  "disk",
  "platform",
  "runtime",
  "postgres",
  "copy",
  "indexes",
  "verify",
  "switch",
  "interrupted",
  "paused",
  "other",
] as const;

/** The store's size on disk when its move began. */
export const USAGE_STORE_SIZE_BUCKETS = [
  "lt250MB",
  "250MBto1GB",
  "1to2GB",
  "2to5GB",
  "gte5GB",
] as const;

export const KNOWN_AGENTS = [
  ...CaptureHarness.options,
  "vscode",
  "windsurf",
  "zed",
  "cline",
  "claude-desktop",
  "other",
] as const;
export type KnownAgent = (typeof KNOWN_AGENTS)[number];

/** A keyed one-way hash, cut to half its length. */
export const ANONYMOUS_ID_PATTERN = /^[0-9a-f]{32}$/;

/** One of our own agent tools. */
export const TOOL_NAME_PATTERN = /^[a-z][a-z0-9_]{0,39}$/;

const TOOLS_MAX = 64;
const UsageCount = z.int().min(0).max(100_000);
const AnonymousId = z.string().regex(ANONYMOUS_ID_PATTERN);
const shortToken = (limit: number) =>
  z
    .string()
    .max(limit)
    .regex(/^[A-Za-z0-9._-]+$/);

const installAndDay = {
  installId: z.guid(),
  /** The local date. */
  day: z.string().regex(/^\d{4}-\d{2}-\d{2}$/),
};

const build = {
  client: z.enum(USAGE_CLIENTS),
  version: shortToken(32),
  os: shortToken(16),
  arch: shortToken(16),
};

const anonymousIds = {
  /** One of the maker's own computers. */
  internal: z.literal(true).optional(),
  machineId: AnonymousId.optional(),
  personId: AnonymousId.optional(),
};

/** "Used today." An unknown field refuses the ping, so that no client can start to send more. */
export const UsageActivePing = z.strictObject({
  ...installAndDay,
  source: z.enum(USAGE_SOURCES),
  ...build,
  agent: z.enum(KNOWN_AGENTS).optional(),
  ...anonymousIds,
});
export type UsageActivePing = z.infer<typeof UsageActivePing>;

export const UsageStoreMove = z.strictObject({
  outcome: z.enum(USAGE_STORE_MOVE_OUTCOMES),
  reason: z.enum(USAGE_STORE_MOVE_REASONS).optional(),
  seconds: z.int().min(0).max(86_400).optional(),
  sizeBucket: z.enum(USAGE_STORE_SIZE_BUCKETS),
  attempt: z.int().min(1).max(10),
  auto: z.boolean(),
});
export type UsageStoreMove = z.infer<typeof UsageStoreMove>;

/** One day's totals. */
export const UsageDailyPing = z.strictObject({
  ...installAndDay,
  ...build,
  ...anonymousIds,
  sessionsSaved: UsageCount,
  memoriesWritten: UsageCount,
  teamContextDelivered: UsageCount,
  tools: z
    .record(z.string().regex(TOOL_NAME_PATTERN), UsageCount)
    .refine((tools) => Object.keys(tools).length <= TOOLS_MAX, `at most ${TOOLS_MAX} tools`),
  features: z.partialRecord(z.enum(USAGE_FEATURE_COUNTS), UsageCount).optional(),
  failures: z.partialRecord(z.enum(USAGE_FAILURE_KINDS), UsageCount).optional(),
  storeMoves: z.array(UsageStoreMove).max(20).optional(),
});
export type UsageDailyPing = z.infer<typeof UsageDailyPing>;

/** The known word for an agent's own name: a free-form name never leaves the computer. */
export function agentLabel(name: string | null | undefined): KnownAgent | undefined {
  const agent = name?.trim().toLowerCase() ?? "";
  if (agent === "") return undefined;
  const known = KNOWN_AGENTS.find((candidate) => candidate === agent);
  return known ?? AGENT_NAMES.find(([, isNamed]) => isNamed(agent))?.[0] ?? "other";
}

const AGENT_NAMES: [KnownAgent, (agent: string) => boolean][] = [
  ["claude-desktop", (agent) => agent === "claude-ai" || agent.includes("claude desktop")],
  ["claude-code", (agent) => agent.includes("claude")],
  ["codex", (agent) => agent.includes("codex")],
  ["gemini-cli", (agent) => agent.includes("gemini")],
  ["cursor", (agent) => agent.includes("cursor")],
  ["opencode", (agent) => agent.includes("opencode")],
  ["windsurf", (agent) => agent.includes("windsurf")],
  ["cline", (agent) => agent.includes("cline")],
  ["zed", (agent) => agent === "zed" || agent.startsWith("zed ")],
  ["vscode", (agent) => /visual studio code|vscode|vs code/.test(agent)],
];
