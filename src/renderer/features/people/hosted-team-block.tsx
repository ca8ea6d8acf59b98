import { INVITATION_GONE } from "@quillmere/schema/procedures/workspace.ts";
import { codeOf } from "@quillmere/ui/errors/failure.ts";
import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import { HostedTeam } from "@quillmere/ui/teams/hosted-team.tsx";
import type { TeamMembers } from "@quillmere/ui/teams/member-status.ts";
import { useApi, useShell } from "../../shell/shell-context.ts";
import { hostedTeamName } from "../../workspace/hosted-workspaces.ts";

export interface HostedTeamBlockProps {
  team: TeamMembers | null;
  onChange: () => void;
}

/** Invites people to the hosted workspace on show. */
export function HostedTeamBlock({ team, onChange }: HostedTeamBlockProps) {
  const api = useApi();
  const state = useShell();
  const told = async (act: () => Promise<string>) => {
    try {
      return { ok: true as const, message: await act() };
    } catch (failure) {
      const isRefused = codeOf(failure) === "FORBIDDEN";
      const message = isRefused
        ? "Only the workspace's admin can invite people."
        : ipcSentence(failure, "That did not work. Try again.");
      return { ok: false as const, message };
    }
  };
  return (
    <HostedTeam
      name={hostedTeamName(state) ?? "this workspace"}
      team={team}
      invite={(typed) =>
        told(async () => {
          const { email = typed } = await api.mutate("workspace.invite", { email: typed });
          return `Invited ${email}. They get an email from Quillmere with a link to join.`;
        })
      }
      withdraw={(id) =>
        told(async () => {
          const { invitations: open } = await api.query("workspace.members");
          if (open && !open.some((invitation) => invitation.id === id)) {
            onChange();
            throw new Error(INVITATION_GONE);
          }
          await api.mutate("workspace.revokeInvitation", { id });
          return "Withdrew the invitation.";
        })
      }
      onChange={onChange}
    />
  );
}
