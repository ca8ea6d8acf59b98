import { type Failure, isOutdated } from "@quillmere/ui/errors/failure.ts";
import { usePlatform } from "@quillmere/ui/keyboard/shortcut.tsx";
import { keyLabel } from "@quillmere/ui/keyboard/shortcuts.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { SILENT, useSilence } from "@quillmere/ui/live/use-silence.ts";
import { WendrelLoading } from "@quillmere/ui/wendrel/loading.tsx";
import { WendrelSurface } from "@quillmere/ui/wendrel/surface.tsx";
import { useEffect, useEffectEvent } from "react";
import { useComposerHost } from "../../lib/composer-host.ts";
import { desktopApiErrorCode } from "../../lib/procedures.ts";
import { useApi, useBridge, useNavigate, useRoute, useShell } from "../../shell/shell-context.ts";
import { PastConversations } from "./past-conversations.tsx";
import { suggestionsFor } from "./suggestions.ts";
import { useDeciders } from "./use-deciders.ts";
import { windowWendrel } from "./window-wendrel.ts";

const DETAIL = "Answers from your workspace, with sources";

export default function WendrelScreen() {
  const api = useApi();
  const bridge = useBridge();
  const navigate = useNavigate();
  const route = useRoute();
  const { backend, generation, localWorkspace, hostedWorkspace } = useShell();
  const { dictation } = useComposerHost();
  const keys = keyLabel("wendrel", "desktop", usePlatform());
  const { conversation, actions } = windowWendrel(bridge, api, generation);

  const capabilities = useScreenData(
    () => api.query("wendrel.capabilities"),
    "wendrel.capabilities",
  );
  const { model = null, cloudHarnesses = [] } = capabilities.data ?? {};
  const isKnown = capabilities.data !== undefined;
  const hasCloud = cloudHarnesses.length > 0;
  const { data: suggestions } = useScreenData(
    isKnown ? () => suggestionsFor(api, hasCloud) : undefined,
    `wendrel.suggestions:${hasCloud}`,
  );
  const nameOf = useDeciders(api, conversation);
  const silence = useSilence(!isKnown && !capabilities.failure);

  const question = route.kind === "wendrel" ? route.question : undefined;
  const arrive = useEffectEvent((asked: string) => {
    const canAsk = model !== null && !conversation.getSnapshot().busy;
    if (canAsk) void conversation.ask(asked);
    else conversation.keep(asked);
    navigate({ kind: "wendrel" }, { replace: true });
  });
  useEffect(() => {
    if (isKnown && question !== undefined) arrive(question);
  }, [isKnown, question]);

  const header = { hint: keys ? `Wendrel, ${keys}` : "Wendrel", detail: DETAIL };
  if (!isKnown) {
    const { failure, reading, reload } = capabilities;
    const silent = silence.isLong ? SILENT : undefined;
    return (
      <WendrelLoading
        {...header}
        error={failure ? loadSentence(failure, desktopApiErrorCode(reading.error)) : silent}
        onTyped={conversation.keep}
        onRetry={() => {
          silence.startOver();
          void reload();
        }}
      />
    );
  }
  const isLocal = backend === "local";
  return (
    <WendrelSurface
      {...header}
      conversation={conversation}
      actions={actions}
      workspace={(isLocal ? localWorkspace : hostedWorkspace)?.orgId ?? backend}
      available={model !== null}
      cloud={hasCloud}
      cloudNotice={isLocal ? "Cloud runs need a hosted workspace." : undefined}
      suggestions={suggestions}
      headerActions={<PastConversations conversation={conversation} />}
      onAddKey={isLocal ? () => navigate({ kind: "settings", section: "model-key" }) : undefined}
      nameOf={nameOf}
      dictation={dictation}
    />
  );
}

function loadSentence({ message }: Failure, code: string | null): string {
  if (code === "UNAUTHORIZED") return "Sign in to use Wendrel.";
  return isOutdated(message) ? message : "Wendrel could not load.";
}
