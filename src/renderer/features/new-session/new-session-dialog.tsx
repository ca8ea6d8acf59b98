import { Dialog } from "@quillmere/ui/dialogs/dialog.tsx";
import { useEffect, useEffectEvent, useRef } from "react";
import { draftsKey } from "../../../shared/shell-state.ts";
import { useNavigate, useNewSessionDialog, useShell } from "../../shell/shell-context.ts";
import { NewSessionPanel, whereRunsGo } from "./new-session-panel.tsx";
import { forgetRequests } from "./use-request-draft.ts";

/** New session over whatever is on show. The screen underneath stays where it was. */
export default function NewSessionDialog() {
  const shell = useShell();
  const { backend, generation, ready } = shell;
  const { request, close, host } = useNewSessionDialog();
  const navigate = useNavigate();
  const shown = useRef(request);
  shown.current = request;
  useEffect(() => {
    const leave = host();
    return () => {
      leave();
      close();
    };
  }, [host, close, generation]);

  const workspace = draftsKey(shell);
  /** The person sees to something in Settings first, and comes back. */
  const isAway = useRef(false);
  const leave = useEffectEvent((left: string) => {
    // Another request takes the place of this one, and leaves its words where they are.
    const isClosed = !request && !isAway.current;
    if (isClosed || left !== workspace) forgetRequests(left);
    isAway.current = false;
  });
  useEffect(() => (request ? () => leave(workspace) : undefined), [request, workspace]);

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
        onStarted={(id) => {
          // It may have been closed meanwhile, and opened for something else.
          const isAwaited = shown.current === request;
          if (isAwaited) close();
          navigate({ kind: "session", id }, { newTab: true, background: !isAwaited });
        }}
        onLeave={() => {
          isAway.current = true;
          close();
        }}
      />
    </Dialog>
  );
}
