// @vitest-environment jsdom
import type { ConversationItem } from "@quillmere/ui/conversation/fold/item.ts";
import { renderHook, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import type { CallResult } from "../../../shared/channels.ts";
import { createDesktopApi } from "../../lib/procedures.ts";
import { TestBridge } from "../../test-bridge.ts";
import { useNames } from "./use-names.ts";

const said: ConversationItem[] = [
  {
    kind: "message",
    id: "1",
    at: "t",
    role: "user",
    text: "Hi",
    mentions: [],
    actorPrincipalId: "ben",
  },
];

test("the next session knows at once who was named in the last one", async () => {
  let isSlow = false;
  const answer = (): CallResult | Promise<CallResult> =>
    isSlow ? new Promise(() => {}) : { ok: true, data: { ben: "Ben" } };
  const api = createDesktopApi(new TestBridge({ answer }).bridge);
  const first = renderHook(() => useNames(api, said, "me"));
  await waitFor(() => expect(first.result.current("ben")).toBe("Ben"));
  first.unmount();
  isSlow = true;
  expect(renderHook(() => useNames(api, said, "me")).result.current("ben")).toBe("Ben");
});
