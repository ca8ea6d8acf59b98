import type { ServerResponse } from "node:http";
import type { Backend } from "../backend.ts";
import { canOpenSession } from "../read-models/session-access.ts";

const HEARTBEAT_MS = 15_000;

/** Sends what a session's agent does, as server-sent events. The ticket alone admits to it. */
export async function streamActivity(
  backend: Backend,
  url: URL,
  response: ServerResponse,
): Promise<void> {
  const ticket = url.searchParams.get("ticket") ?? "";
  const pass = backend.tickets.redeem(ticket, backend.ports.clock());
  const sessionId = /^session:(.+)$/.exec(pass?.channel ?? "")?.[1];
  if (!pass || !sessionId) {
    response.writeHead(401).end();
    return;
  }
  const context = await backend.contextFor(pass);
  if (response.destroyed) return;
  openEventStream(response);
  const send = (text: string) => {
    if (response.writableEnded) return;
    if (canOpenSession(context, sessionId)) response.write(text);
    else response.end();
  };
  const stop = backend.activity.subscribe(sessionId, (frame) =>
    send(`event: activity\ndata: ${JSON.stringify(frame)}\n\n`),
  );
  const heartbeat = setInterval(() => send(":\n\n"), HEARTBEAT_MS);
  response.once("close", () => {
    clearInterval(heartbeat);
    stop();
  });
}

function openEventStream(response: ServerResponse): void {
  response.writeHead(200, {
    "content-type": "text/event-stream",
    "cache-control": "no-store",
    connection: "keep-alive",
  });
}
