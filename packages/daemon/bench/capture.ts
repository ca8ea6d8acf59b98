import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { jsonBytes } from "@quillmere/backend/store/json-bytes.ts";
import { startTestBackend } from "@quillmere/backend/test-backend.ts";
import { type CaptureLog, logBehind } from "@quillmere/capture/capture-log.ts";
import { longTranscript } from "@quillmere/capture/long-transcript.ts";
import { MadeComputer } from "@quillmere/capture/made-computer.ts";

export const name = "capture of a 100 MB transcript into the store";
export const goal = 4;

const computer = new MadeComputer();
const session = computer.place("claude-code");
writeFileSync(session, longTranscript(readFileSync(session, "utf8")));
process.once("exit", () => computer.remove());

/** Reading the file and parsing its lines. */
export function yardstick(): void {
  for (const line of readFileSync(session, "utf8").split("\n")) if (line) JSON.parse(line);
}

/** A daemon has its store open long before somebody works: so there is one for each round. */
const opened = await Promise.all(Array.from({ length: 5 }, openStore));

/** As the daemon does it: one thread reads, the store's own thread writes. */
export async function subject(): Promise<void> {
  const log = opened.pop() ?? (await openStore());
  const folder = mkdtempSync(join(computer.home, "capture-"));
  await computer.capture({ folder, logsOf: async () => [log] });
}

async function openStore(): Promise<CaptureLog> {
  const { backend, dana, file, workspace } = await startTestBackend();
  process.once("exit", () => rmSync(dirname(file), { recursive: true, maxRetries: 10 }));
  await backend.contextFor(dana);
  const calls = {
    async mutate(path: string, input?: unknown) {
      return JSON.parse(await backend.performBytes(path, jsonBytes(input), dana));
    },
  };
  const own = { ...workspace, principalId: dana.caller.principalId };
  return logBehind(calls, own, { isOrdered: true });
}
