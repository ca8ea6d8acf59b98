import { readFileSync, rmSync } from "node:fs";
import { MeasuredComputer } from "@quillmere/capture/test-measured-computer.ts";
import { placeMonth } from "@quillmere/capture/test-month.ts";

export const name = "capture of a month: 500 sessions of mixed size, with their commits";
/**
 * The store's writer limits it: it works for as long as four yardsticks, and waits for the disk besides.
 * Capture itself works for three and a half meanwhile, so a busy computer takes up to twice the time.
 */
export const goal = 5;

const computer = new MeasuredComputer();
const session = computer.place("claude-code");
const text = readFileSync(session, "utf8");
rmSync(session);
const month = placeMonth(computer, text);

export const yardstick = () => computer.parse(month);
export const subject = () => computer.captureAnew();
