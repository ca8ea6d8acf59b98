import { isCommandTool } from "@quillmere/changes/tool-names.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import type { PairedCall } from "../../diff/call-changes.ts";

export type ToolUseBlock = Extract<SessionContentBlock, { kind: "tool_use" }>;
export type ToolResultBlock = Extract<SessionContentBlock, { kind: "tool_result" }>;
export type ToolResult = NonNullable<PairedCall["result"]>;

/** A tool call with its result, whatever harness made it. */
export interface ToolCall extends PairedCall {
  kind: "tool";
  /** Its result will never come. */
  unrecorded?: boolean;
}

export type ToolStatus = "ok" | "error" | "pending" | "unrecorded";

/** What an input says of a call even when capture has cut it, the most telling first. */
const LABEL_KEYS = [
  "file_path",
  "path",
  "notebook_path",
  "filePath",
  "command",
  "cmd",
  "description",
  "pattern",
  "url",
  "query",
];

/** A cut path would name another file. */
const MAY_BE_CUT = new Set(["command", "cmd"]);

/** Codex may give a command to a shell: `["bash","-lc","npm test"]`. */
const SHELL = '(?:\\["[^"]*","-l?c",)?';

/** A tool's input as a value. Of a cut JSON text, the fields that still say what they said. */
export function normalizeInput(input: unknown): unknown {
  if (typeof input !== "string") return input;
  const text = input.trim();
  if (!text.startsWith("{") && !text.startsWith("[")) return input;
  try {
    return JSON.parse(text);
  } catch {
    const salvaged = LABEL_KEYS.flatMap((key) => {
      const value = quotedValue(text, key);
      return value ? [[key, value]] : [];
    });
    return salvaged.length > 0 ? Object.fromEntries(salvaged) : input;
  }
}

function quotedValue(text: string, key: string): string | undefined {
  const [, written, end] =
    new RegExp(`"${key}"\\s*:\\s*${SHELL}"((?:[^"\\\\]|\\\\.)*)("?)`, "s").exec(text) ?? [];
  if (!written || !(end || MAY_BE_CUT.has(key))) return undefined;
  return `${unquoted(written)}${end ? "" : "…"}`;
}

function unquoted(written: string): string {
  try {
    return String(JSON.parse(`"${written}"`));
  } catch {
    return written;
  }
}

/**
 * The calls among a message's blocks, each with its result. `held` has results that came in other
 * messages; a result whose call came earlier stands alone.
 */
export function pairBlocks(
  blocks: readonly SessionContentBlock[],
  held?: ReadonlyMap<string, ToolResult>,
): ToolCall[] {
  const calls: ToolCall[] = [];
  const byId = new Map<string, ToolCall>();
  for (const block of blocks) {
    if (block.kind === "tool_use") {
      const call = callOf(block);
      calls.push(call);
      byId.set(call.toolUseId, call);
    } else if (block.kind === "tool_result") {
      const call = byId.get(block.toolUseId);
      const { toolUseId } = block;
      if (call) call.result = resultOf(block);
      else calls.push({ kind: "tool", toolUseId, name: "tool", result: resultOf(block) });
    }
  }
  return calls.map((call) => {
    const result = call.result ?? held?.get(call.toolUseId);
    return result ? { ...call, result } : call;
  });
}

function callOf({ toolUseId, name, input, truncated }: ToolUseBlock): ToolCall {
  const read = normalizeInput(input);
  return { kind: "tool", toolUseId, name, input: read, ...(truncated && { truncated }) };
}

export function resultOf(block: ToolResultBlock): ToolResult {
  const { isError, content, patch, created, plan } = block;
  return {
    isError,
    content,
    ...(patch && { patch }),
    ...(created && { created }),
    ...(plan && { plan }),
  };
}

export function toolStatus({ result, unrecorded }: ToolCall): ToolStatus {
  if (!result) return unrecorded ? "unrecorded" : "pending";
  return result.isError ? "error" : "ok";
}

/** How a call ended, in a word; nothing where its label says enough. */
export function toolOutcome({ name, result }: ToolCall): "ok" | "failed" | undefined {
  if (!result) return undefined;
  if (result.isError) return "failed";
  return isCommandTool(name) ? "ok" : undefined;
}
