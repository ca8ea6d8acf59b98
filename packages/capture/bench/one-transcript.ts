import { readFileSync, writeFileSync } from "node:fs";
import { longTranscript } from "@quillmere/capture/test-long-transcript.ts";
import { MeasuredComputer } from "@quillmere/capture/test-measured-computer.ts";

export const name = "capture of one transcript of 100 MB";
/**
 * The store's writer limits it, and no part of its work stands out: a third goes into the log's rows, a
 * fifth into the read models, a sixth into checking the events, and an eighth each into the disk and into
 * parsing what capture hands over. A fifth of all its time is the collection of garbage.
 */
export const goal = 3;

const computer = new MeasuredComputer();
const session = computer.place("claude-code");
writeFileSync(session, longTranscript(readFileSync(session, "utf8")));

export const yardstick = () => computer.parse([session]);
export const subject = () => computer.captureAnew();
