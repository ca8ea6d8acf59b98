import type { PersonRow } from "@quillmere/schema/procedures/people.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { HeadedPage } from "@quillmere/ui/screen/headed-page.tsx";
import { InOnePiece } from "@quillmere/ui/screen/in-one-piece.tsx";
import { useListKeys, useScrollFocused } from "@quillmere/ui/screen/list-keys.ts";
import { ScreenData } from "@quillmere/ui/screen/screen-data.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { SettingsPendingRows, SettingsPeopleRows } from "@quillmere/ui/settings/people-roster.tsx";
import { notInTeamNote } from "@quillmere/ui/settings/roster.ts";
import { SettingsRows, SettingsSectionBlock } from "@quillmere/ui/settings/settings-rows.tsx";
import { type TeamMembers, teamRoster } from "@quillmere/ui/teams/member-status.ts";
import type { DesktopApi } from "../../lib/procedures.ts";
import { useWithSharedWork } from "../../sessions/published-sessions.ts";
import { useApi, useBridge, useNavigate, useShell } from "../../shell/shell-context.ts";
import { HostedTeamBlock } from "./hosted-team-block.tsx";
import { localSetupTeam } from "./local-setup-status.ts";
import { LocalTeamBlock } from "./local-team-block.tsx";
import styles from "./people.module.css";
import { PeopleSetup } from "./people-setup.tsx";

const REFRESH = { pace: 30_000 };

/** The team first, then everybody with where they are and their next step. */
export default function PeopleScreen() {
  const api = useApi();
  const { team: localTeam } = useBridge();
  const navigate = useNavigate();
  const state = useShell();
  const { backend } = state;
  const teamId = backend === "local" ? localSetupTeam(state)?.orgId : undefined;
  const read = useScreenData(
    async () => {
      const peopleRead = api.query("people.list");
      // This computer has its team's list at the latest when it answers who is there.
      const membersRead =
        backend === "local"
          ? peopleRead.then(() => localTeam.localTeamMembers())
          : hostedTeamMembers(api);
      const [people, me, team] = await Promise.all([
        peopleRead,
        api.query("principals.me").catch(() => undefined),
        membersRead.catch(() => null),
      ]);
      return { people, meId: me?.principalId, team };
    },
    `people:${teamId ?? ""}`,
    REFRESH,
  );
  const { people: known = NOBODY, meId, team = null } = read.data ?? {};
  const people = useWithSharedWork(known);
  const { statuses, pending, members, others } = teamRoster(people, team, { meId, backend });
  const { focusedId } = useListKeys(
    [...members, ...others].map(({ principalId }) => principalId),
    (id, how) => navigate({ kind: "person", id }, how),
  );
  useScrollFocused(focusedId);
  return (
    <HeadedPage
      isCentred
      header={
        <ScreenHeader
          place="people"
          title="People"
          detail={read.data && members.length + pending.length}
        />
      }
    >
      <div className={styles.column}>
        <InOnePiece isWaiting={!read.data && !read.failure}>
          {backend === "local" ? (
            <SettingsSectionBlock title="Your team">
              <LocalTeamBlock />
            </SettingsSectionBlock>
          ) : (
            <HostedTeamBlock team={team} onChange={() => void read.reload()} />
          )}
          <PeopleSetup />
          <ScreenData
            from={read}
            testId="people"
            what="Could not load people."
            empty={() =>
              people.length + pending.length > 0
                ? undefined
                : {
                    sentence: "No members yet. People you invite appear here as soon as they join.",
                  }
            }
          >
            {() => (
              <>
                {members.length + pending.length > 0 && (
                  <SettingsRows>
                    <SettingsPeopleRows
                      people={members}
                      focusedId={focusedId}
                      statusOf={(id) => statuses.get(id)}
                    />
                    <SettingsPendingRows rows={pending} />
                  </SettingsRows>
                )}
                {others.length > 0 && (
                  <SettingsSectionBlock title="Not in the team">
                    <SettingsRows>
                      <SettingsPeopleRows
                        people={others}
                        focusedId={focusedId}
                        noteOf={notInTeamNote}
                      />
                    </SettingsRows>
                  </SettingsSectionBlock>
                )}
              </>
            )}
          </ScreenData>
        </InOnePiece>
      </div>
    </HeadedPage>
  );
}

const NOBODY: PersonRow[] = [];

/** Only admins are given the invitations. */
async function hostedTeamMembers(api: DesktopApi): Promise<TeamMembers> {
  const { members, invitations = null } = await api.query("workspace.members");
  return { admin: invitations !== null, members, invitations };
}
