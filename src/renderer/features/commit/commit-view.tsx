import type { WhySession } from "@quillmere/schema/why.ts";
import { FORK_INTO_AGENTS } from "@quillmere/session-runtime/fork-agent.ts";
import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { CommitSessions, type CommitSessionsProps } from "@quillmere/ui/why/commit-sessions.tsx";
import type { WhyAction } from "@quillmere/ui/why/why-session-row.tsx";
import { whyTitle } from "@quillmere/ui/why/why-words.ts";
import { useState } from "react";
import { useBridge, useNavigate, useRoute, useTabTitle } from "../../shell/shell-context.ts";
import { routeForWhySession } from "./why-session-route.ts";

/** The sessions behind what the address names. */
export default function CommitView() {
  const route = useRoute();
  if (route.kind !== "commit") return null;
  const { target, root = null } = route;
  return <Commit key={`${root}:${target}`} target={target} root={root} />;
}

function Commit({ target, root }: { target: string; root: string | null }) {
  const { why } = useBridge();
  const navigate = useNavigate();
  const { data: answer, reading } = useScreenData(
    () => why.resolve(target, root),
    `why:${root}:${target}`,
  );
  const [busy, setBusy] = useState<CommitSessionsProps["busy"]>();
  const [actionError, setActionError] = useState<CommitSessionsProps["actionError"]>();
  useTabTitle({ title: whyTitle(target, answer) });

  const run = async (row: number, action: WhyAction, act: () => Promise<void>) => {
    setBusy({ row, action });
    setActionError(undefined);
    try {
      await act();
    } catch (failure) {
      setActionError({ row, sentence: ipcSentence(failure) });
    } finally {
      setBusy(undefined);
    }
  };
  const open = async (row: number, session: WhySession) => {
    const { atEventId } = await why.open(target, row, root);
    const place = routeForWhySession(session, atEventId);
    const note = answer?.notes.sessions?.[session.sessionId];
    if (!place) throw new Error(note ?? "This session cannot be opened here.");
    navigate.open(place);
  };
  const fork = async (row: number, agent?: string) => {
    const { intoSessionId } = await why.fork(target, row, root, agent);
    navigate.open({ kind: "session", id: intoSessionId });
  };

  // What was found an hour ago is no answer to a question that fails now.
  const failed = reading.error !== undefined;
  return (
    <CommitSessions
      status={failed ? "error" : answer ? "ready" : "loading"}
      input={target}
      answer={answer}
      error={ipcSentence(reading.error)}
      onOpen={(row, session) => void run(row, "open", () => open(row, session))}
      onFork={(row) => void run(row, "fork", () => fork(row))}
      onForkInto={(row, _, agent) => void run(row, "fork-into", () => fork(row, agent))}
      forkAgents={FORK_INTO_AGENTS}
      busy={busy}
      actionError={actionError}
    />
  );
}
