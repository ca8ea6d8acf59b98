import { OpeningLine } from "@quillmere/ui/session/opening-line.tsx";
import { useForgetTab } from "@quillmere/ui/tabs/use-forget-tab.ts";
import { useEffect, useEffectEvent } from "react";
import { hrefFor } from "../../../shared/routes.ts";
import { useNavigate, useRoute } from "../../shell/shell-context.ts";

/** In place of the session page of a conversation with the assistant, which shows those itself. */
export function LeadToAssistant({ conversation }: { conversation: string }) {
  const navigate = useNavigate();
  const forgetTab = useForgetTab();
  const href = hrefFor(useRoute());
  const lead = useEffectEvent(() => {
    navigate({ kind: "wendrel", conversation }, { replace: true });
    // Where the assistant has a tab already, this one is left with nothing to show.
    forgetTab(href);
  });
  useEffect(() => lead(), []);
  return <OpeningLine>Opening the session</OpeningLine>;
}
