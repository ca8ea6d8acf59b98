import { holdsTooManyValues } from "@quillmere/computer/files/json-size.ts";

/** No honest answer comes near it, and several may be read at once. */
const MOST_BYTES = 64 * 1024 * 1024;

/** A service sent more than any program of this computer could use. */
export class AnswerTooLargeError extends Error {
  override readonly name = "AnswerTooLargeError";
}

/** An answer from outside, read whole. */
export async function readAnswerText({
  body,
}: {
  body: AsyncIterable<Uint8Array> | null;
}): Promise<string> {
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  for await (const chunk of body ?? []) {
    bytes += chunk.length;
    if (bytes > MOST_BYTES) throw tooLarge();
    chunks.push(chunk);
  }
  const answer = Buffer.concat(chunks);
  if (holdsTooManyValues(answer)) throw tooLarge();
  return new TextDecoder().decode(answer);
}

function tooLarge(): Error {
  return new AnswerTooLargeError("The service's answer was too large to read.");
}
