import {
  existsSync,
  lstatSync,
  readdirSync,
  readlinkSync,
  realpathSync,
  rmdirSync,
  rmSync,
  statSync,
} from "node:fs";
import { dirname, join, resolve } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { Environment } from "@quillmere/computer/environment.ts";
import { replaceFile } from "@quillmere/computer/files/atomic-replace.ts";
import { readText } from "@quillmere/computer/files/shared-file.ts";
import { gitText } from "@quillmere/computer/git/git.ts";
import { messageOf } from "@quillmere/schema/words.ts";
import { excludeFromGit, includeInGit } from "./git/git-exclude.ts";
import { isRecord, type Json, parsed, recordOf, recordsOf } from "./harness/json.ts";
import { forgetBefore, noteBefore, readBefore, type SettingsBefore } from "./settings-before.ts";

const FILE = ".claude/settings.local.json";
const TIMEOUT_S = 5;
const EVENTS = [
  "SessionStart",
  "UserPromptSubmit",
  "PostToolUse",
  "Stop",
  "PermissionRequest",
  "Notification",
  "SessionEnd",
];

/** Every command of ours ends like this, wherever the tool lies. */
const OURS = /\bquillmere\b.* hook claude-code$/;

export type SettingsChange = { ok: true } | { ok: false; message: string };

/** The daemon keeps this file only while a message waits for an agent. */
export function waitingFile(captureFolder: string): string {
  return join(captureFolder, "waiting");
}

/** The checkout whose agents call us, and the folder in which capture keeps what it knows. */
export interface HookPlace {
  checkout: string;
  captureFolder: string;
}

interface SettingsFile {
  text: string | undefined;
  settings: Json;
  before: SettingsBefore | undefined;
}

/** A link that is committed comes from others, and may lead to any file of the person. */
export async function hasCommittedLink(checkout: string, env: Environment): Promise<boolean> {
  const known = await gitText({ folder: checkout, env }, "ls-files", "--stage", "--", ".claude");
  return /^120000 .*\t\.claude(?:\/settings\.local\.json)?$/m.test(known ?? "");
}

/**
 * Lets Claude Code call our tool in a checkout. `tool` is the command line that starts it, ready for a
 * shell. Everything else in the person's settings stays.
 */
export function addClaudeHooks(place: HookPlace, tool: string): SettingsChange {
  const { checkout, captureFolder } = place;
  return changeSettings(place, ({ text, settings, before }) => {
    const others = withoutOurs(settings);
    const hooks = others.hooks ?? {};
    const hasRoom = isRecord(hooks) && EVENTS.every((event) => Array.isArray(hooks[event] ?? []));
    if (!hasRoom) return undefined;
    const own = EVENTS.map((event) => {
      const entries = Array.isArray(hooks[event]) ? hooks[event] : [];
      const command = commandFor(event, tool, captureFolder);
      const entry = { hooks: [{ type: "command", command, timeout: TIMEOUT_S }] };
      return [event, [...entries, entry]];
    });
    const next = { ...others, hooks: { ...hooks, ...Object.fromEntries(own) } };
    const hadFolder = existsSync(dirname(join(checkout, FILE)));
    const excluded = excludeFromGit(checkout, FILE) || (before?.excluded ?? "");
    // With hooks of ours in it, it is not as the person left it.
    const isTheirs = isDeepStrictEqual(others, settings);
    const theirs = isTheirs ? { text: text ?? null, hadFolder } : before;
    if (theirs) noteBefore(checkout, captureFolder, { ...theirs, excluded });
    return isDeepStrictEqual(next, settings) ? text : textOf(next, text);
  });
}

/** Takes back what `addClaudeHooks` added. */
export function removeClaudeHooks(place: HookPlace): SettingsChange {
  let before: SettingsBefore | undefined;
  const change = changeSettings(place, ({ text = "", settings, ...file }) => {
    before = file.before;
    const others = withoutOurs(settings);
    if (isDeepStrictEqual(others, settings)) return text;
    const theirs = recordOf(parsed(before?.text ?? "{}"));
    const isAsBefore = isDeepStrictEqual(withoutEmptyHooks(others), withoutEmptyHooks(theirs));
    if (before && isAsBefore) return before.text ?? "";
    return Object.keys(others).length > 0 ? textOf(others, text) : "";
  });
  return change.ok && before ? removeTraces(place, before) : change;
}

function removeTraces(
  { checkout, captureFolder }: HookPlace,
  { excluded, hadFolder }: SettingsBefore,
): SettingsChange {
  const folder = dirname(join(checkout, FILE));
  try {
    includeInGit(checkout, excluded);
    if (!hadFolder && isEmpty(folder)) rmdirSync(folder);
    forgetBefore(checkout, captureFolder);
    return { ok: true };
  } catch (error) {
    return { ok: false, message: `Something is left in ${checkout}: ${messageOf(error)}.` };
  }
}

function isEmpty(folder: string): boolean {
  return existsSync(folder) && readdirSync(folder).length === 0;
}

/** This hook runs after every tool call: a look at a file is cheaper than starting the tool. */
function commandFor(event: string, tool: string, captureFolder: string): string {
  const call = `${tool} hook claude-code`;
  return event === "PostToolUse"
    ? `[ ! -e ${quoted(waitingFile(captureFolder))} ] || ${call}`
    : call;
}

/** A path as one word of a shell. */
export function quoted(path: string): string {
  return `'${path.replaceAll("'", `'\\''`)}'`;
}

/** Never throws: capture works without hooks. */
function changeSettings(
  { checkout, captureFolder }: HookPlace,
  change: (file: SettingsFile) => string | undefined,
): SettingsChange {
  const path = join(checkout, FILE);
  const leave = (why: string) => ({ ok: false, message: `${path} ${why}.` }) as const;
  try {
    const text = readText(path);
    const settings = text === undefined ? {} : parsed(text);
    if (!isRecord(settings)) return leave("is not valid JSON, so it was left as it is");
    const before = readBefore(checkout, captureFolder);
    const changed = change({ text, settings, before });
    if (changed === undefined)
      return leave("has hooks in a form of its own, so it was left as it is");
    // What needs no change keeps its spaces, too.
    if (changed === (text ?? "")) return { ok: true };
    const target = targetOf(path);
    if (changed === "") rmSync(target);
    else replaceFile(target, changed, { mode: modeOf(target) });
    return { ok: true };
  } catch (error) {
    return leave(`could not be changed: ${messageOf(error)}`);
  }
}

function modeOf(path: string): number | undefined {
  const facts = statSync(path, { throwIfNoEntry: false });
  return facts && facts.mode & 0o777;
}

/** Some people keep their settings elsewhere and link to them, perhaps before these are there. */
function targetOf(path: string): string {
  if (existsSync(path)) return realpathSync(path);
  const isLink = lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink();
  if (!isLink) return path;
  const target = resolve(dirname(path), readlinkSync(path));
  if (existsSync(dirname(target))) return targetOf(target);
  throw new Error("it leads to a folder that is not there");
}

/** In the form that the person's file has. */
function textOf(settings: Json, like = ""): string {
  const indent = /^[\t ]+(?=")/m.exec(like)?.[0] ?? "  ";
  const end = like === "" || like.endsWith("\n") ? "\n" : "";
  return JSON.stringify(settings, null, indent) + end;
}

function withoutOurs(settings: Json): Json {
  if (!isRecord(settings.hooks)) return settings;
  const { hooks, ...others } = settings;
  const left = Object.entries(recordOf(hooks)).flatMap(([event, entries]) => {
    if (!Array.isArray(entries)) return [[event, entries]];
    const kept = entries.flatMap(withoutOurCommands);
    return kept.length > 0 || entries.length === 0 ? [[event, kept]] : [];
  });
  const hasOwn = left.length > 0 || Object.keys(recordOf(hooks)).length === 0;
  return hasOwn ? { ...others, hooks: Object.fromEntries(left) } : others;
}

/** Where we had the only hook of a list, nobody sees whether the list was there before. */
function withoutEmptyHooks({ hooks, ...others }: Json): Json {
  const lists = Object.entries(recordOf(hooks)).filter(([, entries]) => {
    return !Array.isArray(entries) || entries.length > 0;
  });
  return { ...others, hooks: Object.fromEntries(lists) };
}

function withoutOurCommands(entry: unknown): unknown[] {
  const commands = recordsOf(recordOf(entry).hooks);
  const others = commands.filter(({ command }) => !OURS.test(String(command)));
  if (others.length === commands.length) return [entry];
  return others.length > 0 ? [{ ...recordOf(entry), hooks: others }] : [];
}
