import { z } from "zod";
import type { StreamPath } from "../../../shared/channels.ts";
import { sseSplitter } from "./splitters.ts";
import {
  ask,
  type FinalFrame,
  isOk,
  readInto,
  refused,
  type StreamOptions,
} from "./stream-request.ts";

const Ticket = z.object({ ticket: z.string().min(1).max(512) });
const DocPlace = Ticket.extend({ since: z.number().int().nonnegative() });

/**
 * The live events of a doc or a session. The ticket alone admits the stream, once: it reaches no
 * frame and no log, and after a refusal the window asks for another.
 */
export async function streamLiveEvents(options: StreamOptions): Promise<FinalFrame> {
  const { path, body, clientHeader, onData } = options;
  const isDoc = path === "/realtime/doc-stream";
  const query = sseQuery(path, body);
  if (!query) {
    const message = isDoc
      ? "A doc stream needs a ticket and a revision."
      : "A session stream needs a ticket.";
    return refused({ statusCode: 400 }, message);
  }
  const answer = await ask(options, {
    method: "GET",
    path: `${path}?${query}`,
    headers: { accept: "text/event-stream", "x-quillmere-client": clientHeader },
  });
  if (isOk(answer)) return readInto(sseSplitter(onData), answer, options);
  answer.destroy();
  const what = isDoc ? "The doc's live stream" : "The session's live stream";
  const isRefused = answer.statusCode === 401;
  return refused(
    answer,
    isRefused ? `${what} was refused. Reconnecting.` : `${what} is not available.`,
  );
}

/** Nothing else of what a window sent gets into the address. */
function sseQuery(path: StreamPath, body: unknown): string | undefined {
  if (path === "/realtime/stream") {
    const ticket = Ticket.safeParse(body).data?.ticket;
    return ticket && new URLSearchParams({ ticket, only: "activity" }).toString();
  }
  const place = DocPlace.safeParse(body).data;
  return (
    place && new URLSearchParams({ ticket: place.ticket, since: String(place.since) }).toString()
  );
}
