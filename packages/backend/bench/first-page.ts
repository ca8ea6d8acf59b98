import { madeBackend } from "@quillmere/backend/test-transcript.ts";

export const name = "first page of a conversation of 100,000 events";
export const goal = 1.2;

const short = "0a6f3c1e-8d35-4b79-9e42-c5d1b7a3f061";
const long = "0a6f3c1e-8d35-4b79-9e42-c5d1b7a3f062";
const { backend, admission } = await madeBackend({ [short]: 200, [long]: 100_000 });

/** The same of one with 200 events: a page holds as many messages. */
export const yardstick = () => readPages(short);
export const subject = () => readPages(long);

async function readPages(sessionId: string): Promise<void> {
  for (let round = 0; round < 50; round += 1) {
    await backend.call("terminal.page", { sessionId }, admission);
  }
}
