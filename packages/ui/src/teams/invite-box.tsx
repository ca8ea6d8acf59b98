import type { LocalTeamInvitation } from "@quillmere/schema/bridge/teams.ts";
import { Mail } from "lucide-react";
import { PrimaryButton, QuietButton } from "../controls/button.tsx";
import { TextField } from "../controls/field.tsx";
import { useTextForm } from "../forms/use-text-form.ts";
import { PersonName } from "../settings/people-roster.tsx";
import { SettingsRows } from "../settings/settings-rows.tsx";
import { INVITED } from "./member-status.ts";
import styles from "./team-block.module.css";

export interface InviteBoxProps {
  /** The team's name. */
  to: string;
  /** The action that runs: "invite" or another one of the page. */
  busy: string | undefined;
  invitations: readonly LocalTeamInvitation[];
  /** Answers whether the invitation went out. */
  onInvite: (email: string) => Promise<boolean>;
  onWithdraw: (id: string) => void;
}

/** Invites people to a team, and withdraws what nobody has answered yet. */
export function InviteBox({ to, busy, invitations, onInvite, onWithdraw }: InviteBoxProps) {
  const { text, setText, error, isOff, submit } = useTextForm({
    draftKey: `invite:${to}`,
    isBusy: busy !== undefined,
    send: (email) => onInvite(email.trim()),
  });
  return (
    <>
      <form className={styles.line} onSubmit={submit}>
        <TextField
          className={styles.field}
          label="Email address to invite"
          placeholder="Email address"
          value={text}
          error={error}
          onValueChange={setText}
        />
        <PrimaryButton type="submit" disabled={isOff}>
          {busy === "invite" ? "Inviting" : "Invite"}
        </PrimaryButton>
      </form>
      {invitations.length > 0 && (
        <SettingsRows>
          <ul>
            {invitations.map(({ id, email: address }) => (
              <li key={id} className={styles.invited}>
                <span className={styles.letter} aria-hidden>
                  <Mail size={14} />
                </span>
                <PersonName name={address} status={INVITED} />
                <QuietButton disabled={busy !== undefined} onClick={() => onWithdraw(id)}>
                  Withdraw
                </QuietButton>
              </li>
            ))}
          </ul>
        </SettingsRows>
      )}
    </>
  );
}
