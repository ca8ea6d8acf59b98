import { messageOf } from "@quillmere/schema/words.ts";
import { isOutdated } from "@quillmere/ui/errors/failure.ts";
import { CostView } from "@quillmere/ui/settings/cost-view.tsx";
import { monthLabel } from "@quillmere/ui/settings/cost-words.ts";
import { SectionData } from "@quillmere/ui/settings/section-data.tsx";
import { SettingsEmpty, SettingsSectionBlock } from "@quillmere/ui/settings/settings-rows.tsx";
import { type DesktopApi, desktopApiErrorCode } from "../../lib/procedures.ts";
import { useApi } from "../../shell/shell-context.ts";
import { useSection } from "./use-section.ts";

/** A refusal is an answer as well: it says who may see the numbers. */
const readUsage = (api: DesktopApi) =>
  api.query("costs.workspace").then(
    (cost) => ({ cost }),
    (error: unknown) => ({ refusal: refusalOf(error) }),
  );

interface Refusal {
  title: string;
  body: string;
}

function refusalOf(error: unknown): Refusal {
  if (desktopApiErrorCode(error) === "FORBIDDEN") {
    return {
      title: "Only a workspace admin can see usage",
      body: "Ask an admin of this workspace if you need these numbers.",
    };
  }
  const message = messageOf(error);
  return {
    title: "Usage could not be read just now",
    body: isOutdated(message) ? message : "Try again in a minute.",
  };
}

/** What the workspace's cloud sessions cost this month. */
export function Usage() {
  const api = useApi();
  const usage = useSection("usage", () => readUsage(api));
  return (
    <SectionData from={usage} title="Usage">
      {(read) => (
        <SettingsSectionBlock
          title={"cost" in read ? `Usage, ${monthLabel(read.cost.month)}` : "Usage"}
          detail="What this workspace's cloud sessions used this month, against the monthly caps. Both caps reset on the first of the month (UTC)."
        >
          {"cost" in read && <CostView cost={read.cost} />}
          {"refusal" in read && <SettingsEmpty {...read.refusal} />}
        </SettingsSectionBlock>
      )}
    </SectionData>
  );
}
