import { draftKeys } from "@quillmere/ui/composer/drafts.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { useApi, useBridge } from "../../shell/shell-context.ts";

const LOOK_MS = 60_000;

/** Sees to it that what was written in a doc arrives, also when nobody opens that doc again. */
export function LeftDocEdits() {
  const api = useApi();
  const bridge = useBridge();
  useScreenData(
    async () => {
      if (draftKeys("doc.").length === 0) return 0;
      const { sendLeftDocEdits } = await import("./send-left-doc-edits.ts");
      return sendLeftDocEdits(api, bridge);
    },
    "left-doc-edits",
    { pace: LOOK_MS },
  );
  return null;
}
