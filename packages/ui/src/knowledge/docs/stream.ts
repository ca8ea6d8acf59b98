import type {
  DocOpFrame,
  DocPresencePerson,
  DocStreamFrames,
} from "@quillmere/schema/procedures/docs.ts";
import type { DocProcedures } from "./api.ts";

export type DocStreamState = "connecting" | "live" | "offline";

/** Waits before the next try: after a connection that ended, and after one that never began. */
export const DOC_STREAM_RETRY_MS = { dropped: 2_000, ticket: 3_000 };

/** What happens in a doc, to whoever has it open. */
interface DocStreamHandlers {
  /** The revision that the text on screen is at: the stream goes on from there. */
  since(): number;
  onOp(frame: DocOpFrame): void;
  onSaved(frame: DocStreamFrames["saved"]): void;
  /** The doc has to be read anew: this stream is over. */
  onReload(): void;
}

interface ConnectionEvents {
  onOpen(): void;
  /** The event's name, and its data as JSON. */
  onEvent(event: string, data: string): void;
  onError(): void;
}

/** Opens one connection; answers what closes it, or fails when it cannot be started. */
export type DocStreamConnect = (
  entityId: string,
  since: () => number,
  events: ConnectionEvents,
) => Promise<() => void>;

export interface DocStreamView {
  state: DocStreamState;
  /** Everybody who has the doc open, the person too. */
  people: readonly DocPresencePerson[];
}

interface Following {
  connect: DocStreamConnect;
  entityId: string;
  handlers: DocStreamHandlers;
  onView(view: Partial<DocStreamView>): void;
  retryMs?: typeof DOC_STREAM_RETRY_MS;
}

/** Keeps one connection to a doc's stream and comes back by itself; answers what ends it. */
export function followDocStream({
  connect,
  entityId,
  handlers,
  onView,
  retryMs = DOC_STREAM_RETRY_MS,
}: Following): () => void {
  let isClosed = false;
  let stop: (() => void) | undefined;
  let retry: ReturnType<typeof setTimeout> | undefined;

  const halt = () => {
    stop?.();
    stop = undefined;
  };
  const goOffline = (waitMs: number) => {
    onView({ state: "offline" });
    retry ??= setTimeout(() => {
      retry = undefined;
      void open();
    }, waitMs);
  };
  const open = async () => {
    if (isClosed) return;
    onView({ state: "connecting" });
    let hasEnded = false;
    const isOver = () => isClosed || hasEnded;
    const end = () => {
      hasEnded = true;
      halt();
    };
    const events: ConnectionEvents = {
      onOpen: () => {
        if (!isOver()) onView({ state: "live" });
      },
      onEvent: (event, data) => {
        if (isOver()) return;
        if (event === "reload") end();
        handEvent(event, data, handlers, onView);
      },
      onError: () => {
        if (isOver()) return;
        end();
        onView({ people: [] });
        goOffline(retryMs.dropped);
      },
    };
    try {
      const opened = await connect(entityId, () => handlers.since(), events);
      if (isOver()) opened();
      else stop = opened;
    } catch {
      if (!isOver()) goOffline(retryMs.ticket);
    }
  };

  void open();
  return () => {
    isClosed = true;
    clearTimeout(retry);
    halt();
  };
}

function handEvent(
  event: string,
  data: string,
  { onOp, onSaved, onReload }: DocStreamHandlers,
  onView: Following["onView"],
): void {
  switch (event) {
    case "op": {
      const frame = parseOp(data);
      if (frame) onOp(frame);
      break;
    }
    case "saved": {
      const frame = parseSaved(data);
      if (frame) onSaved(frame);
      break;
    }
    case "presence":
      onView({ people: parsePeople(data) });
      break;
    case "reload":
      onReload();
      break;
    default:
  }
}

/** A frame of the bridge's streamed call. */
interface StreamFrame {
  kind: string;
  value?: unknown;
}

/** Opens the stream through the bridge, with a ticket that is good for this one connection. */
export function desktopDocStreamConnect(
  api: Pick<DocProcedures, "mutate">,
  stream: (
    path: "/realtime/doc-stream",
    body: { ticket: string; since: number },
    onFrame: (frame: StreamFrame) => void,
  ) => () => void,
): DocStreamConnect {
  return async (entityId, since, { onOpen, onEvent, onError }) => {
    const { ticket } = await api.mutate("realtime.ticket", { channel: `doc:${entityId}` });
    let isOpen = false;
    return stream("/realtime/doc-stream", { ticket, since: since() }, ({ kind, value }) => {
      if (kind !== "data") {
        onError();
        return;
      }
      if (!isOpen) onOpen();
      isOpen = true;
      const { event, data }: Record<string, unknown> = Object(value);
      if (typeof event === "string" && typeof data === "string") onEvent(event, data);
    });
  };
}

/** What the parts of `op` mean is looked at where it is applied. */
function parseOp(data: string): DocOpFrame | undefined {
  const { revision, op, principalId, clientOpId } = recordIn(data);
  const isOp =
    typeof revision === "number" &&
    Array.isArray(op) &&
    typeof principalId === "string" &&
    typeof clientOpId === "string";
  return isOp ? { revision, op, principalId, clientOpId } : undefined;
}

function parseSaved(data: string): DocStreamFrames["saved"] | undefined {
  const { version, revision } = recordIn(data);
  const isSaved = typeof version === "number" && typeof revision === "number";
  return isSaved ? { version, revision } : undefined;
}

function parsePeople(data: string): DocPresencePerson[] {
  const { people } = recordIn(data);
  return Array.isArray(people) ? people.flatMap((person) => personIn(person) ?? []) : [];
}

function personIn(given: unknown): DocPresencePerson | undefined {
  const { principalId, label, selection }: Record<string, unknown> = Object(given);
  if (typeof principalId !== "string" || typeof label !== "string") return undefined;
  const { anchor, head, revision }: Record<string, unknown> = Object(selection);
  const isPlaced =
    typeof anchor === "number" && typeof head === "number" && typeof revision === "number";
  return { principalId, label, selection: isPlaced ? { anchor, head, revision } : undefined };
}

function recordIn(data: string): Record<string, unknown> {
  try {
    return Object(JSON.parse(data));
  } catch {
    return {};
  }
}
