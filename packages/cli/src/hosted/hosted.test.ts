import { captureDestination, readBackendRecord } from "@quillmere/api-client/backend-choice.ts";
import { type ApiClient, createApiClient } from "@quillmere/api-client/client.ts";
import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { readWorkspacesFile } from "@quillmere/api-client/hosted-workspaces.ts";
import { createCredentialTokenSource } from "@quillmere/auth-client/token-source.ts";
import { HostedService } from "@quillmere/hosted/service.ts";
import { signIn } from "@quillmere/hosted/signed-in.ts";
import { afterEach, expect, test, vi } from "vitest";
import { localCalls } from "../local-calls.ts";
import { MadePerson } from "../made-person.ts";

const PATIENCE = { timeout: 100_000, interval: 250 };
interface Invited {
  invitations: { id: string; team: string }[];
}

const undo: (() => unknown)[] = [];
afterEach(async () => {
  for (const step of undo.splice(0).reverse()) await step();
});

async function newPerson() {
  const service = await HostedService.start();
  undo.push(() => service.stop());
  const person = new MadePerson();
  undo.push(() => person.leave());
  return { service, person };
}

test("without a sign-in nothing is written; with one a repository saves to the hosted workspace", async () => {
  const { service, person } = await newPerson();
  const refused = await person.run(["enable", "--hosted"]);
  expect(refused).toMatchObject({
    status: 1,
    stderr: "You are not signed in. Run quillmere login first.\n",
  });
  expect(readEnabledRoots(person.env)).toEqual([]);
  expect(readBackendRecord(person.env)).toBeUndefined();

  const ana = service.directory.addPerson("Ana");
  const harbor = service.directory.addWorkspace("Harbor", [ana]);
  const docks = service.directory.addWorkspace("Docks", [ana]);
  signIn(service, person.env, ana, harbor);
  person.computer.place("claude-code");
  const foreign = await person.run(["enable", "--hosted", "--workspace", "org_notmine"]);
  expect(foreign.stderr).toContain('"org_notmine" is not one of your workspaces.');
  const enabled = await person.run(["enable", "--hosted", "--workspace", docks.orgId]);
  expect(enabled.stderr).toBe("");
  expect(readWorkspacesFile(person.env).repositories[person.root]).toMatchObject({ name: "Docks" });

  const tokens = createCredentialTokenSource({ env: person.env, apiUrl: service.url });
  const client = createApiClient({ url: service.url, tokens, workspace: docks.orgId });
  await vi.waitFor(async () => {
    const { sessions } = await client.query("sessions.list", {});
    expect(sessions).toHaveLength(1);
  }, PATIENCE);
  const imported = await person.run(["import", "--here", "--since", "30d", "--yes", "--wait"]);
  expect(imported.stdout).toBe("Sent 1 session.\n");
});

test("a Local computer sends new work of one repository, and the earlier only when told to", async () => {
  const { service, person } = await newPerson();
  const ana = service.directory.addPerson("Ana");
  service.directory.addWorkspace("Harbor", [ana]);
  const titlesIn = async (client: ApiClient) => {
    const { sessions } = await client.query("sessions.list", {});
    return sessions.map(({ displayTitle }) => displayTitle).sort();
  };
  const tokens = createCredentialTokenSource({ env: person.env, apiUrl: service.url });
  const hosted = createApiClient({ url: service.url, tokens });
  const local = localCalls(person.env).client();

  await person.run(["enable", "--local"]);
  signIn(service, person.env, ana);
  const earlier = person.newSession();
  earlier.says("Show the tides");
  await vi.waitFor(async () => expect(await titlesIn(local)).toEqual(["Show the tides"]), PATIENCE);
  const { stdout } = await person.run(["enable", "--hosted"]);
  expect(stdout).toContain(`Only ${person.root} saves to your hosted workspace from now on.`);
  expect(captureDestination(person.env).kind).toBe("local");
  earlier.says("And the moon");
  person.newSession().says("Show the stars");
  await vi.waitFor(
    async () => expect(await titlesIn(hosted)).toEqual(["Show the stars"]),
    PATIENCE,
  );
  await vi.waitFor(async () => {
    const { messages } = await local.query("terminal.tail", { sessionId: earlier.sessionId });
    expect(messages.map(({ text }) => text)).toEqual(["Show the tides", "And the moon"]);
  }, PATIENCE);

  expect((await person.run(["import", "--here"])).stdout).toBe("Sent 2 sessions.\n");
  expect(await titlesIn(hosted)).toEqual(["Show the stars", "Show the tides"]);
});

test("a Local team is made, renamed, invited to and joined from the tool", async () => {
  const { service, person } = await newPerson();
  const ana = service.directory.addPerson("Ana");
  const ben = service.directory.addPerson("Ben");
  service.directory.addWorkspace("Ana's", [ana]);
  service.directory.addWorkspace("Ben's", [ben]);
  signIn(service, person.env, ana);

  const { team } = await person.ask("team", "create", "-x");
  expect(team).toMatchObject({ name: "-x" });
  expect(await person.ask("team", "rename", "Tide watchers")).toMatchObject({
    team: { name: "Tide watchers" },
    switcherUpdated: true,
  });
  expect(await person.ask("team", "invite", ben.email)).toMatchObject({
    invitation: { email: ben.email },
  });
  expect(await person.ask("team", "invitations")).toMatchObject({
    invitations: [{ email: ben.email }],
  });

  const other = new MadePerson();
  undo.push(() => other.leave());
  signIn(service, other.env, ben);
  const { invitations } = await other.ask<Invited>("team", "invited");
  const [invitation] = invitations;
  expect(invitation?.team).toBe("Tide watchers");
  expect(await other.ask("team", "accept", invitation?.id ?? "")).toMatchObject({
    team: { name: "Tide watchers" },
  });
  expect(readWorkspacesFile(other.env).localTeam).toMatchObject({ name: "Tide watchers" });
});
