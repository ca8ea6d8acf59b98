import { CaptureRoutes } from "@quillmere/capture/routes.ts";
import { OPEN_TEAM_POLICY } from "@quillmere/schema/team-policy.ts";
import { expect, onTestFinished, test } from "vitest";
import { captureHere } from "../capture-here.ts";
import { MadeTeams } from "../git-share/test-teams.ts";
import { saveTeamPolicy } from "./team-policies.ts";

test("an agent that a team's admins do not allow stays out of the team's log alone", async () => {
  const made = new MadeTeams();
  onTestFinished(() => made.remove());
  const ana = made.newPerson("Ana");
  const { computer, stores } = ana;
  const { env } = computer;
  const orgId = "org_harbor";
  ana.join(orgId);
  ana.saveTo(orgId, null);
  saveTeamPolicy(orgId, OPEN_TEAM_POLICY, env);
  saveTeamPolicy(orgId, { ...OPEN_TEAM_POLICY, allowedHarnesses: ["codex"] }, env);
  computer.place("claude-code");
  computer.place("codex");
  await computer.capture(captureHere(env, new CaptureRoutes({ env, local: stores })));
  const agentsIn = async (workspace: string | null) => {
    const { sessions } = await stores(workspace).query("sessions.list", {});
    return sessions.map(({ attributes }) => attributes.agent).toSorted();
  };
  expect(await agentsIn(null)).toEqual(["claude-code", "codex"]);
  expect(await agentsIn(orgId)).toEqual(["codex"]);
});
