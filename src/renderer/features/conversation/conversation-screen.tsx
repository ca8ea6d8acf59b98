import { ASSISTANT_AGENT } from "@quillmere/schema/agent-stamp.ts";
import { LeftWords } from "@quillmere/ui/composer/left-words.tsx";
import { isRefusal } from "@quillmere/ui/conversation/fold/source.ts";
import { farewellOf, hurdleOf, isShutOut } from "@quillmere/ui/errors/failure.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { OpeningLine } from "@quillmere/ui/session/opening-line.tsx";
import { WhyOpener } from "@quillmere/ui/why/why-opener.tsx";
import { useWhyHost } from "../../lib/why-host.ts";
import { useApi, useRoute, useTabTitle } from "../../shell/shell-context.ts";
import { LeadToAssistant } from "./lead-to-assistant.tsx";
import { OpenSession } from "./open-session.tsx";
import { steerError } from "./steering.ts";

/** A backend that does not answer is asked again; only when that lasts, the person is told. */
const RETRY_MS = 1_000;
const QUIET_FAILURES = 4;
/** Whoever started a session may let its readers steer, or no longer, while they have it open. */
const LOOK_MS = 10_000;

/** A session's page, found by the id in its address. */
export default function ConversationScreen() {
  const route = useRoute();
  const api = useApi();
  const id = route.kind === "session" ? route.id : "";
  const head = useScreenData(
    id ? () => api.query("terminal.resolveSession", { idOrPrefix: id }) : undefined,
    `session-head:${id}`,
    { pace: ({ error }) => (error && !isRefusal(error) ? RETRY_MS : LOOK_MS) },
  );
  const openWhy = useWhyHost();
  // The tab still has the title of a session that its reader may not see any more.
  useTabTitle({ title: isShutOut(head.reading.error) ? "Session" : undefined });
  if (head.data?.agent === ASSISTANT_AGENT) {
    return <LeadToAssistant conversation={head.data.sessionId} />;
  }
  if (head.data) {
    return (
      <WhyOpener onOpen={openWhy}>
        <OpenSession key={head.data.sessionId} head={head.data} reloadHead={head.reload} />
      </WhyOpener>
    );
  }
  const { error, failures } = head.reading;
  const isShown = error && (isRefusal(error) || failures > QUIET_FAILURES);
  const line = isShown ? steerError(error, "open") : "Opening the session";
  return (
    <>
      {isShutOut(error) && <LeftWords id={id} />}
      <OpeningLine>{hurdleOf(error) ?? farewellOf(error) ?? line}</OpeningLine>
    </>
  );
}
