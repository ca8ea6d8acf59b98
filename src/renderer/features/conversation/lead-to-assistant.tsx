import { OpeningLine } from "@quillmere/ui/session/opening-line.tsx";
import { useTabs } from "@quillmere/ui/tabs/tabs-provider.tsx";
import { useEffect, useEffectEvent } from "react";
import { hrefFor } from "../../../shared/routes.ts";
import { keyOf } from "../../shell/navigation.ts";
import { useNavigate, useRoute } from "../../shell/shell-context.ts";

/** In place of the session page of a conversation with the assistant, which shows those itself. */
export function LeadToAssistant({ conversation }: { conversation: string }) {
  const navigate = useNavigate();
  const tabs = useTabs();
  const tabKey = keyOf(hrefFor(useRoute()));
  const lead = useEffectEvent(() => {
    navigate({ kind: "wendrel", conversation }, { replace: true });
    // Where the assistant has a tab already, this one is left with nothing to show.
    if (tabKey) tabs?.forget(tabKey);
  });
  useEffect(() => lead(), []);
  return <OpeningLine>Opening the session</OpeningLine>;
}
