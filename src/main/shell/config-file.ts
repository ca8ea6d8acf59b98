import { existsSync, renameSync } from "node:fs";
import { dropLeftovers, replaceJsonFile } from "@quillmere/computer/files/atomic-replace.ts";
import { readJsonFile } from "@quillmere/computer/files/json-file.ts";
import { ORG_ID } from "@quillmere/schema/ids.ts";
import { z } from "zod";
import type { AppConfig } from "../../shared/app-config.ts";
import { clampSidebarWidth, isStorableTabs } from "../../shared/shell-state.ts";
import { WINDOW_MIN } from "../windows/window-bounds.ts";
import { isValidWebUrl } from "./web-urls.ts";

const ConfigRecord = z.looseObject({ v: z.literal(1), repos: z.array(z.unknown()) });

const HostedWorkspace = z.object({
  orgId: z.string().regex(ORG_ID),
  userId: z.string().min(1).max(256),
});
const Pixels = z.number().transform(Math.round);
const Bounds = z.object({
  x: Pixels,
  y: Pixels,
  width: Pixels.refine((width) => width >= WINDOW_MIN.width),
  height: Pixels.refine((height) => height >= WINDOW_MIN.height),
  maximized: z.literal(true).optional().catch(undefined),
});

/**
 * The app's settings: read once, then held here, and written whole at each change. Only one app
 * runs at a time, and nothing else writes the file.
 */
export class ConfigFile {
  readonly #path: string;
  readonly #now: () => number;
  /** A file that this version does not understand lies there. */
  #isForeign: boolean;
  #config: AppConfig;

  constructor(path: string, { warn, now = Date.now }: ConfigFileOptions) {
    this.#path = path;
    this.#now = now;
    dropLeftovers(path);
    const record = ConfigRecord.safeParse(readJsonFile(path)).data;
    this.#isForeign = !record && existsSync(path);
    this.#config = record ? readConfig(record) : { v: 1, repos: [] };
    if (record?.webUrl !== undefined && this.#config.webUrl === undefined) {
      const value = JSON.stringify(record.webUrl);
      warn(
        `quillmere-desktop: ignoring invalid webUrl in ${path} (${value}); expected an absolute http(s) URL`,
      );
    }
  }

  get current(): AppConfig {
    return this.#config;
  }

  /** The record counts from now on, even when the file cannot be written and this throws. */
  write(config: AppConfig): void {
    if (config === this.#config) return;
    this.#config = config;
    if (this.#isForeign) renameSync(this.#path, `${this.#path}.unreadable-${this.#now()}`);
    this.#isForeign = false;
    replaceJsonFile(this.#path, config);
  }
}

interface ConfigFileOptions {
  warn: (line: string) => void;
  now?: () => number;
}

/** Each field is checked alone: a bad one is left out and takes no other with it. */
function readConfig({ repos, ...record }: z.infer<typeof ConfigRecord>): AppConfig {
  return {
    v: 1,
    webUrl: isValidWebUrl(record.webUrl) ? record.webUrl : undefined,
    repos: repos.filter((repo) => typeof repo === "string"),
    backend: z.enum(["local", "hosted"]).safeParse(record.backend).data,
    backendChosen: record.backendChosen === true || undefined,
    localWorkspace: z.string().regex(ORG_ID).safeParse(record.localWorkspace).data,
    hostedWorkspace: HostedWorkspace.safeParse(record.hostedWorkspace).data,
    sidebarWidths: entriesOf(record.sidebarWidths, (width) =>
      Number.isFinite(width) ? clampSidebarWidth(width) : undefined,
    ),
    tabs: entriesOf(record.tabs, (tabs) => (isStorableTabs(tabs) ? tabs : undefined)),
    window: Bounds.safeParse(record.window).data,
    cliSetUp: record.cliSetUp === true || undefined,
  };
}

/** The entries that are understood, or nothing when there are none. */
function entriesOf<Entry>(
  record: unknown,
  read: (entry: unknown) => Entry | undefined,
): Record<string, Entry> | undefined {
  if (typeof record !== "object" || record === null || Array.isArray(record)) return undefined;
  const entries = Object.entries(record).flatMap(([key, value]) => {
    const entry = read(value);
    return entry === undefined ? [] : [[key, entry] as const];
  });
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}
