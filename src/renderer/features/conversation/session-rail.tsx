import { sessionRepository } from "@quillmere/schema/repository.ts";
import { duration } from "@quillmere/ui/format/time.tsx";
import { SessionDetailsRail } from "@quillmere/ui/session/details-rail.tsx";
import type { KnownSession, PageStanding } from "./page-standing.ts";
import type { SessionSide } from "./session-side.tsx";

interface SessionRailProps {
  isOpen: boolean;
  isReading: boolean;
  known: KnownSession;
  standing: PageStanding;
  /** What the session is connected to. */
  links: SessionSide["rail"];
}

/** What is known of a session beside its conversation. */
export function SessionRail({ isOpen, isReading, known, standing, links }: SessionRailProps) {
  const { head, thread, facts } = known;
  const { runState, stateLabel, sentence, reach } = standing;
  const session = facts?.session;
  const repository =
    thread.state.run.repository ??
    session?.run?.repository?.fullName ??
    sessionRepository({ ...session?.attributes })?.fullName;
  return (
    <SessionDetailsRail
      {...links}
      open={isOpen}
      isReading={isReading}
      runState={runState}
      elapsed={session?.lastEventAt ? duration(session.startedAt, session.lastEventAt) : undefined}
      stateLabel={stateLabel}
      sentence={sentence}
      live={runState === "running"}
      work={session?.work.primary}
      alsoMentioned={session?.work.alsoMentioned.map(({ ref }) => ref)}
      harness={reach.agentName}
      repository={repository}
      startedAt={session?.startedAt}
      kind={head.kind}
    />
  );
}
