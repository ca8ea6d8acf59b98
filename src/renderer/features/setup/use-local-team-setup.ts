import type { TeamKeysView } from "@quillmere/schema/bridge/team-keys.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import type { JoinedTeam, LocalTeamSetup, TeamKeyNews } from "@quillmere/ui/setup/inputs.ts";
import { keyStatusLine, keyStatusOf } from "@quillmere/ui/teams/team-key.ts";
import { useState } from "react";
import { accountOf, canReachHosted } from "../../lib/account.ts";
import { quietly } from "../../lib/quietly.ts";
import { useBridge, useShell } from "../../shell/shell-context.ts";

/** While a teammate's computer has yet to send the key. */
const KEY_MS = 5_000;

/** The way of an invited person; undefined where there is no service to sign in to. */
export function useLocalTeamSetup(): LocalTeamSetup | undefined {
  const { shell, team } = useBridge();
  const state = useShell();
  const user = accountOf(state);
  const isOffered = state.backend === "local" && canReachHosted(state);
  const isAsking = isOffered && user !== null;
  const invited = useScreenData(
    isAsking ? () => team.localTeamInvited() : undefined,
    `local-team-invited:${user?.id}`,
  );
  const used = useScreenData(
    isAsking ? async () => (await team.localTeam(true)).team : undefined,
    `local-team:${user?.id}`,
  );
  const [accepted, setAccepted] = useState<{ ids: readonly string[]; team?: JoinedTeam }>({
    ids: [],
  });
  const joined = accepted.team ?? used.data ?? undefined;
  const keys = useScreenData(joined && (() => team.keys()), "team-keys", {
    pace: ({ value }) => (teamKeyNews(value).isWaiting ? KEY_MS : undefined),
  });
  if (!isOffered) return undefined;

  const answer = invited.data;
  const invitations =
    answer?.ok === true
      ? answer.invitations.filter(({ id }) => !accepted.ids.includes(id))
      : undefined;
  const isRefused = answer?.ok === false || invited.failure !== undefined;
  return {
    account: user ? user.email || user.name || user.id : undefined,
    invitations: isRefused ? [] : invitations,
    problem: answer?.ok === false ? answer.message : undefined,
    joined: joined && { orgId: joined.orgId, name: joined.name },
    key: keys.data || keys.failure ? teamKeyNews(keys.data) : undefined,
    signIn: () => shell.signIn(),
    refreshKey: () => void keys.reload(),
    open: (orgId) => quietly(shell.switchLocalWorkspace(orgId)),
    async accept(id) {
      const result = await team.acceptLocalTeamInvitation(id);
      const invitation = invitations?.find((one) => one.id === id);
      if (result.ok && invitation) {
        const { orgId, team: name } = invitation;
        setAccepted(({ ids }) => ({ ids: [...ids, id], team: { orgId, name } }));
      }
      return result;
    },
  };
}

/** Of the repositories that can share. */
function teamKeyNews({ repositories }: TeamKeysView = { keys: [], repositories: [] }): TeamKeyNews {
  const lines = repositories
    .filter(({ remote, error }) => remote && !error)
    .map((repository) => ({
      text: keyStatusLine(repository),
      isWaiting: ["waiting", "by_hand"].includes(keyStatusOf(repository)),
    }));
  return { isWaiting: lines.some(({ isWaiting }) => isWaiting), lines };
}
