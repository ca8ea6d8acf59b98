import type { IncomingMessage } from "node:http";
import { clientSocketPath, localPaths } from "@quillmere/api-client/local-paths.ts";
import { http } from "@quillmere/auth-client/node-http.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { type ActivityFrame, parseActivityFrame } from "@quillmere/schema/activity.ts";

export interface ActivityStreamOptions {
  env: Environment;
  /** Of "realtime.ticket": it admits to one session's stream, once. */
  ticket: string;
  signal: AbortSignal;
  onFrame(frame: ActivityFrame): void;
}

/** Follows what a session's agent does, from the daemon's own stream, to the end of that. */
export async function followActivity(options: ActivityStreamOptions): Promise<void> {
  const stream = await openStream(options);
  stream.setEncoding("utf8");
  let text = "";
  for await (const chunk of stream) {
    const messages = (text + chunk).split("\n\n");
    text = messages.pop() ?? "";
    for (const message of messages) {
      const data = /^data: (.*)$/m.exec(message)?.[1];
      const frame = data && parseActivityFrame(data);
      if (frame) options.onFrame(frame);
    }
  }
}

function openStream({ env, ticket, signal }: ActivityStreamOptions): Promise<IncomingMessage> {
  const socketPath = clientSocketPath(localPaths(env).socket);
  const path = `/realtime/stream?ticket=${encodeURIComponent(ticket)}`;
  return new Promise((resolve, reject) => {
    http.request({ socketPath, path, signal }, resolve).on("error", reject).end();
  });
}
