import type { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import { TOOL_INPUT_MAX } from "@quillmere/schema/file-changes.ts";
import { understoodList } from "@quillmere/schema/understood-list.ts";
import { z } from "zod";
import { MESSAGE_BYTES } from "../relay/sealed-post.ts";

const MOST_EVENTS = 50;
/** The rest of a message is small. */
const MOST_BYTES = MESSAGE_BYTES - 1024;
/** A text of an event that is too long as a whole. */
const CUT_TEXT = 16 * 1024;

const LongMessage = z.looseObject({
  text: z.string(),
  blocks: understoodList(SessionContentBlock).optional(),
});

/** Events in portions that each fit into one message. One that is too long loses its long parts. */
export function framesOf(events: readonly EventEnvelope[]): EventEnvelope[][] {
  const frames: EventEnvelope[][] = [];
  let room = 0;
  for (const event of events.flatMap(fitting)) {
    const size = sizeOf(event);
    const frame = frames.at(-1);
    if (frame && frame.length < MOST_EVENTS && size <= room) {
      frame.push(event);
      room -= size;
    } else {
      frames.push([event]);
      room = MOST_BYTES - size;
    }
  }
  return frames;
}

function fitting(event: EventEnvelope): EventEnvelope[] {
  if (sizeOf(event) <= MOST_BYTES) return [event];
  const message = LongMessage.safeParse(event.payload).data;
  if (!message) return [];
  const payload = {
    ...message,
    text: message.text.slice(0, CUT_TEXT),
    blocks: message.blocks?.map(cutBlock),
  };
  const cut = { ...event, payload };
  if (sizeOf(cut) <= MOST_BYTES) return [cut];
  return [{ ...event, payload: { ...payload, blocks: [] } }];
}

/** Readers know a part that is not whole by `truncated`. */
function cutBlock(block: SessionContentBlock): SessionContentBlock {
  switch (block.kind) {
    case "tool_use": {
      const input = JSON.stringify(block.input) ?? "";
      return input.length <= TOOL_INPUT_MAX
        ? block
        : { ...block, input: input.slice(0, TOOL_INPUT_MAX), truncated: true };
    }
    case "tool_result": {
      const { patch: _patch, content, ...result } = block;
      return content.length <= TOOL_INPUT_MAX
        ? { ...result, content }
        : { ...result, content: content.slice(0, TOOL_INPUT_MAX), truncated: true };
    }
    case "thinking":
      return block.text.length <= TOOL_INPUT_MAX
        ? block
        : { ...block, text: block.text.slice(0, TOOL_INPUT_MAX), truncated: true };
  }
}

/** The bytes that an event takes in a frame, with the comma after it. */
function sizeOf(event: EventEnvelope): number {
  return Buffer.byteLength(JSON.stringify(event)) + 1;
}
