import { parseJson } from "@quillmere/computer/files/json-file.ts";
import type { Front, Setup } from "./front.ts";
import { ScriptedAgent } from "./scripted-agent.ts";
import { SessionFile } from "./session-file.ts";
import { Told } from "./told.ts";

/** Claude Code: its protocol is the one that the scripted agent speaks by itself. */
export function claudeFront(setup: Setup): Front {
  const option = (name: string) =>
    setup.args.findLast((word) => word.startsWith(`--${name}=`))?.slice(name.length + 3);
  const resumed = option("resume");
  const sessionId = resumed ?? option("session-id") ?? "";
  const file = new SessionFile({ home: setup.home, cwd: setup.cwd, sessionId }, Date.now);
  // As the real one: a session begins once, and only one that has begun can go on.
  if (file.exists() !== (resumed !== undefined)) {
    throw new Error(
      resumed
        ? `No conversation found with session ID: ${sessionId}`
        : `Error: Session ID ${sessionId} is already in use.`,
    );
  }
  const agent = new ScriptedAgent({
    ...setup,
    mode: option("permission-mode") ?? "default",
    instructions: option("append-system-prompt") ?? "",
    isResumed: resumed !== undefined,
    file,
    tell: (record) => setup.print(JSON.stringify(record)),
  });
  return {
    take(line) {
      const told = Told.safeParse(parseJson(line)).data;
      if (told) void agent.take(told);
    },
    leave: () => agent.leave(),
  };
}
