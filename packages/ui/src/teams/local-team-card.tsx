import type { LocalTeam } from "@quillmere/schema/bridge/teams.ts";
import { LOCAL_TEAMS_GUIDE_URL } from "@quillmere/schema/docs-site.ts";
import { SETUP_GUIDE_LABEL } from "@quillmere/schema/setup-checklist.ts";
import { type FormEvent, useState } from "react";
import { QuietButton, SecondaryButton } from "../controls/button.tsx";
import { TextButton } from "../controls/button-link.tsx";
import { TextField } from "../controls/field.tsx";
import { LocalInviteBox } from "./local-invite-box.tsx";
import { type LocalTeamPort, type TeamView, useTeamView } from "./local-team.ts";
import { SaidLine } from "./said-line.tsx";
import styles from "./team-block.module.css";
import { TeamKeyBlock } from "./team-key-block.tsx";
import { TeamNameForm, type TeamNameFormProps } from "./team-name-form.tsx";

const LONGEST_NAME = 80;

export interface LocalTeamCardProps extends Pick<TeamNameFormProps, "warningFor"> {
  port: LocalTeamPort;
  /** Each Local team has a workspace of its own here, and Personal is one more. */
  isPerTeam: boolean;
  /** The team behind the sign-in. */
  hostedName: string | undefined;
  /** Shows a team's workspace in the window. */
  onOpenTeam: (orgId: string) => void;
  onOpenExternal: (url: string) => void;
  onChooseRepositories: () => void;
}

/** The Local team of the window: making it, choosing it, naming it and inviting to it. */
export function LocalTeamCard(props: LocalTeamCardProps) {
  const { port, isPerTeam } = props;
  const team = useTeamView(port);
  const { view, said } = team;
  if (!view) return <p className={styles.quiet}>Looking for your Local team.</p>;
  const mustChoose = !view.team && view.teams.length > 1 && !isPerTeam;
  return (
    <div className={styles.block}>
      {mustChoose && <ChooseTeam port={port} team={team} teams={view.teams} />}
      {!view.team && !mustChoose && <NoTeam {...props} team={team} teams={view.teams} />}
      {view.team && <OwnTeam {...props} team={team} current={view.team} />}
      {!mustChoose && <TeamGuideLink onOpenExternal={props.onOpenExternal} />}
      <SaidLine said={said} />
      {view.team && <TeamKeyBlock port={port} onChooseRepositories={props.onChooseRepositories} />}
    </div>
  );
}

export const TeamGuideLink = ({ onOpenExternal }: Pick<LocalTeamCardProps, "onOpenExternal">) => (
  <TextButton onClick={() => onOpenExternal(LOCAL_TEAMS_GUIDE_URL)}>{SETUP_GUIDE_LABEL}</TextButton>
);

interface ChooseTeamProps {
  port: LocalTeamPort;
  team: TeamView;
  teams: readonly LocalTeam[];
}

const ChooseTeam = ({ port, team: { busy, act }, teams }: ChooseTeamProps) => (
  <>
    <p>You are on several Local teams. Choose the one this Mac uses.</p>
    <div className={styles.buttons}>
      {teams.map(({ orgId, name }) => (
        <SecondaryButton
          key={orgId}
          disabled={busy !== undefined}
          onClick={() => void act("use", () => port.useLocalTeam(orgId))}
        >
          {name}
        </SecondaryButton>
      ))}
    </div>
  </>
);

function NoTeam(props: LocalTeamCardProps & ChooseTeamProps) {
  const { port, isPerTeam, hostedName, warningFor, onOpenTeam, team, teams } = props;
  const { busy, act } = team;
  return (
    <>
      {isPerTeam && (
        <p>Personal is just you. What you save in it stays on this Mac, and no one else sees it.</p>
      )}
      {isPerTeam && teams.length > 0 && (
        <>
          <p>Open one of your Local teams to work with its members:</p>
          <div className={styles.buttons}>
            {teams.map(({ orgId, name }) => (
              <SecondaryButton
                key={orgId}
                disabled={busy !== undefined}
                onClick={() => onOpenTeam(orgId)}
              >
                Open {name}
              </SecondaryButton>
            ))}
          </div>
        </>
      )}
      <p>
        Make a Local team to work with others on Local. It is its own team, separate from{" "}
        {hostedName ?? "any hosted workspace"}, with its own name and members.
      </p>
      <TeamNameForm
        busy={busy}
        warningFor={warningFor}
        onCreate={async (name) =>
          (await act("create", () => port.createLocalTeam(name))) !== undefined
        }
      />
      <p className={styles.quiet}>
        Invited to a team? Open the link in the email from Quillmere, then come back here. The team
        shows up within a minute.
      </p>
    </>
  );
}

interface OwnTeamProps {
  port: LocalTeamPort;
  team: TeamView;
  current: LocalTeam;
}

function OwnTeam({ port, team, current: { name, admin } }: OwnTeamProps) {
  const { busy, act } = team;
  const [draft, setDraft] = useState<string>();
  const isOff = busy !== undefined || draft?.trim() === "";
  const rename = async (event: FormEvent) => {
    event.preventDefault();
    if (isOff || draft === undefined) return;
    if (await act("rename", () => port.renameLocalTeam(draft))) setDraft(undefined);
  };
  return (
    <>
      {draft === undefined ? (
        <div>
          <h3 className={styles.title}>{name}</h3>
          <p className={styles.quiet}>
            Your Local team.{admin && " You are its admin."}{" "}
            {admin && <TextButton onClick={() => setDraft(name)}>Rename</TextButton>}
          </p>
        </div>
      ) : (
        <form className={styles.line} onSubmit={rename}>
          <TextField
            autoFocus
            className={styles.field}
            label="New team name"
            maxLength={LONGEST_NAME}
            readOnly={busy === "rename"}
            value={draft}
            onValueChange={setDraft}
          />
          <SecondaryButton type="submit" disabled={isOff}>
            Save
          </SecondaryButton>
          <QuietButton onClick={() => setDraft(undefined)}>Cancel</QuietButton>
        </form>
      )}
      <p className={styles.quiet}>
        Your teammates are the members of {name}. People you invite get an email from Quillmere, and
        appear here as soon as they join.
      </p>
      {admin ? (
        <LocalInviteBox to={name} port={port} team={team} />
      ) : (
        <p className={styles.quiet}>Only the team's admin can invite people.</p>
      )}
    </>
  );
}
