import type { PersonRow } from "@quillmere/schema/procedures/people.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { PersonDesk, type PersonDeskProps } from "@quillmere/ui/people/person-desk.tsx";
import { withSessionsOf } from "@quillmere/ui/people/shared-work.ts";
import { ScreenData } from "@quillmere/ui/screen/screen-data.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { useMemo } from "react";
import type { DesktopApi } from "../../lib/procedures.ts";
import { isOwnWork } from "../../sessions/attached-sessions.ts";
import { useSharedWork, useWithSharedWork } from "../../sessions/published-sessions.ts";
import { useApi, useNavigate, useRoute, useTabTitle } from "../../shell/shell-context.ts";
import styles from "./people.module.css";

const REFRESH = { pace: 30_000 };
const PAGE = 200;

/** The page of the person or agent that the route names. */
export default function PersonScreen() {
  const route = useRoute();
  return route.kind === "person" ? <PersonOf key={route.id} id={route.id} /> : null;
}

function PersonOf({ id }: { id: string }) {
  const api = useApi();
  const navigate = useNavigate();
  const person = useScreenData(() => readPerson(api, id), `person:${id}`, REFRESH);
  const name = person.data?.name;
  useTabTitle({ title: name });
  return (
    <div className={styles.screen}>
      <ScreenHeader
        place="people"
        title="People"
        detail={name}
        onTitle={() => navigate({ kind: "people" })}
      />
      <ScreenData
        from={person}
        testId="person"
        what="Could not load this person."
        onBack={navigate.back}
      >
        {(known) => <KnownPerson {...known} />}
      </ScreenData>
    </div>
  );
}

interface KnownPersonProps extends Omit<PersonDeskProps, "lastActiveAt" | "sessionCount"> {
  people: readonly PersonRow[];
}

function KnownPerson({ people, ...person }: KnownPersonProps) {
  const { principalId } = person;
  const shared = useSharedWork();
  const row = useWithSharedWork(people).find((one) => one.principalId === principalId);
  const sessions = useMemo(
    () => withSessionsOf(principalId, people, { own: person.sessions, shared }),
    [person.sessions, principalId, people, shared],
  );
  return (
    <PersonDesk
      muteAgentMarks
      {...person}
      sessions={sessions}
      lastActiveAt={row?.lastActiveAt ?? null}
      sessionCount={row?.sessionCount ?? null}
    />
  );
}

async function readPerson(api: DesktopApi, principalId: string) {
  const [people, principals, { issues }, page, me] = await Promise.all([
    api.query("people.list"),
    api.query("principals.list"),
    api.query("issues.list", {}),
    api.query("sessions.list", { limit: PAGE }),
    api.query("principals.me").catch(() => undefined),
  ]);
  const row = people.find((person) => person.principalId === principalId);
  const principal = principals.find(({ id }) => id === principalId);
  if (!row && !principal) throw new PersonNotFound();
  return {
    principalId,
    name: row?.displayName ?? principal?.displayName ?? "Unnamed member",
    kind: principal?.kind ?? "human",
    isMe: me?.principalId === principalId,
    people,
    issues,
    sessions: page.sessions.filter(isOwnWork),
    hasAllSessions: page.nextCursor === null,
  };
}

/** Says the same of who is not there and of whom the reader may not see. */
class PersonNotFound extends Error {
  readonly code = "NOT_FOUND";

  constructor() {
    super("You do not have access to this, or it does not exist.");
  }
}
