import { desktopDocsApi } from "@quillmere/ui/knowledge/docs/api.ts";
import { sendLeftEdits } from "@quillmere/ui/knowledge/docs/editor/send-left-edits.ts";
import { desktopDocStreamConnect } from "@quillmere/ui/knowledge/docs/stream.ts";
import type { Bridge } from "../../../shared/bridge.ts";
import { type DesktopApi, desktopApiErrorCode } from "../../lib/procedures.ts";

export async function sendLeftDocEdits(api: DesktopApi, bridge: Bridge): Promise<number> {
  const me = await api.query("principals.me");
  const connect = desktopDocStreamConnect(api, bridge.api.stream);
  return sendLeftEdits(desktopDocsApi(api, desktopApiErrorCode), connect, me);
}
