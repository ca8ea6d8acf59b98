import { Dialog } from "@quillmere/ui/dialogs/dialog.tsx";
import { useEffect, useRef } from "react";
import { useNavigate, useNewSessionDialog, useShell } from "../../shell/shell-context.ts";
import { NewSessionPanel, whereRunsGo } from "./new-session-panel.tsx";

/** New session over whatever is on show. The screen underneath stays where it was. */
export default function NewSessionDialog() {
  const { backend, generation, ready } = useShell();
  const { request, close, host } = useNewSessionDialog();
  const navigate = useNavigate();
  const shown = useRef(request);
  shown.current = request;
  /** The request that somebody left for Settings, or for another account or workspace: its words wait. */
  const waiting = useRef<typeof request>(undefined);
  useEffect(() => {
    const leave = host();
    return () => {
      waiting.current = shown.current;
      leave();
      close();
    };
  }, [host, close, generation]);

  // Until the workspace is ready there is nothing to fill in: the gate underneath says why.
  if (!request || !ready) return null;
  return (
    <Dialog
      title="New session"
      detail={whereRunsGo(backend)}
      width={820}
      testId="new-session"
      onClose={close}
    >
      <NewSessionPanel
        key={JSON.stringify(request)}
        request={request}
        isClosed={() => {
          const isReplaced = shown.current !== undefined && shown.current !== request;
          return !isReplaced && waiting.current !== request;
        }}
        onStarted={(id) => {
          // It may have been closed meanwhile, and opened for something else.
          const isAwaited = shown.current === request;
          if (isAwaited) close();
          navigate({ kind: "session", id }, { newTab: true, background: !isAwaited });
        }}
        onLeave={() => {
          waiting.current = request;
          close();
        }}
      />
    </Dialog>
  );
}
