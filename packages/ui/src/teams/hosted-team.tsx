import { EMAIL } from "@quillmere/schema/ids.ts";
import type { Outcome } from "../errors/outcome.ts";
import { SettingsSectionBlock } from "../settings/settings-rows.tsx";
import { InviteBox } from "./invite-box.tsx";
import type { TeamMembers } from "./member-status.ts";
import { SaidLine } from "./said-line.tsx";
import styles from "./team-block.module.css";
import { useTeamActions } from "./use-team-actions.ts";

type Answer = Promise<Outcome<{ message: string }>>;

export interface HostedTeamProps {
  /** Of the workspace. */
  name: string;
  /** Null: the list cannot be read, and the service decides who may invite. */
  team: TeamMembers | null;
  invite: (email: string) => Answer;
  withdraw: (id: string) => Answer;
  /** Reads the team anew. */
  onChange: () => void;
}

/** Who works in a hosted workspace is decided here. */
export function HostedTeam({ name, team, invite, withdraw, onChange }: HostedTeamProps) {
  const { busy, said, act } = useTeamActions();
  const run = async (action: string, call: () => Answer) => {
    const { ok } = await act(action, call);
    if (ok) onChange();
    return ok;
  };
  return (
    <SettingsSectionBlock
      title="Your team"
      detail={`Your teammates are the members of ${name}. People you invite get an email from Quillmere, and appear here as soon as they join.`}
    >
      <div className={styles.block}>
        {team && !team.admin ? (
          <p className={styles.quiet}>Only the workspace's admin can invite people.</p>
        ) : (
          <InviteBox
            to={name}
            busy={busy}
            invitations={team?.invitations ?? []}
            onInvite={(email) =>
              run("invite", async () =>
                EMAIL.test(email)
                  ? invite(email)
                  : { ok: false, message: "That does not look like an email address." },
              )
            }
            onWithdraw={(id) => void run("revoke", () => withdraw(id))}
          />
        )}
        <SaidLine said={said} />
      </div>
    </SettingsSectionBlock>
  );
}
