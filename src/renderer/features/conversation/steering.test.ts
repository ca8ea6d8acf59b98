import { expect, test } from "vitest";
import { createDesktopApi } from "../../lib/procedures.ts";
import { TestBridge } from "../../test-bridge.ts";
import { steerError } from "./steering.ts";

const RESTARTING = "Quillmere Local is restarting. Try again in a moment.";
const UNREACHED = "Could not reach Quillmere. Check your connection and try again.";

test.each([
  { code: null, message: RESTARTING, action: "send", says: RESTARTING },
  { code: "INTERNAL_SERVER_ERROR", message: "x is undefined", action: "send", says: UNREACHED },
  { code: "BAD_REQUEST", message: "Too long.", action: "send", says: "Too long." },
  { code: "DISK_FULL", message: "The disk is full.", action: "send", says: "The disk is full." },
  { code: "CONFLICT", message: "", action: "answer", says: "Someone else answered first." },
] as const)("a refusal to $action with $code reads: $says", async (row) => {
  const { code, message } = row;
  const { bridge } = new TestBridge({ answer: () => ({ ok: false, error: { code, message } }) });
  const refused = createDesktopApi(bridge).mutate("terminal.interrupt", { sessionId: "s" });
  const error = await refused.catch((refusal: unknown) => refusal);
  expect(steerError(error, row.action)).toBe(row.says);
});
