import { createApiClient } from "@quillmere/api-client/client.ts";
import { createCredentialTokenSource } from "@quillmere/auth-client/token-source.ts";
import { carryPrivacy } from "@quillmere/daemon/hosted/earlier-privacy.ts";
import { HostedService } from "@quillmere/hosted/service.ts";
import { signIn } from "@quillmere/hosted/signed-in.ts";
import { expect, test, vi } from "vitest";
import { localCalls } from "../local-calls.ts";
import { MadePerson, PATIENCE } from "../test-person.ts";

test.concurrent.for([
  { what: "computer", move: ["--move", "--via", "desktop"] },
  { what: "repository", move: [] },
])(
  "when a $what leaves the hosted service, what was private there stays so, and nothing is shared before that is known",
  async ({ move }, { onTestFinished: undo }) => {
    const service = await HostedService.start();
    undo(() => service.stop());
    const ana = new MadePerson();
    undo(() => ana.leave());
    const { root, env } = ana;
    const account = service.directory.addPerson("Ana");
    signIn(service, env, account, service.directory.addWorkspace("Harbor", [account]));
    const tokens = createCredentialTokenSource({ env, apiUrl: service.url });
    const hosted = createApiClient({ url: service.url, tokens });
    await ana.tell(["enable", "--hosted"]);
    const [open, hidden] = [ana.newSession(), ana.newSession()];
    open.says("Show the tides");
    hidden.says("Raise the wages");
    const count = async (client: typeof hosted) =>
      (await client.query("sessions.list", {})).sessions.length;
    await vi.waitFor(async () => expect(await count(hosted)).toBe(2), PATIENCE);
    const { sessionId } = hidden;
    await hosted.mutate("sessions.setVisibility", { sessionId, scope: "restricted" });

    await ana.tell(["enable", "--local", ...move]);
    const local = localCalls(env).client();
    await vi.waitFor(async () => expect(await count(local)).toBe(2), PATIENCE);
    const shareable = async () => {
      const { sessions } = await local.query("sessions.list", {});
      const rows = sessions.filter(({ visibility }) => visibility === "workspace");
      const place = { root, workspace: null, store: local, env };
      return (await carryPrivacy(rows, place)).map((row) => row.displayTitle);
    };
    service.faults.add({ on: "sessions.list", status: 503 });
    expect(await shareable()).toEqual([]);
    service.faults.clear();
    expect(await shareable()).toEqual(["Show the tides"]);
    const { scope } = await local.query("sessions.sharing", { sessionId });
    expect(scope).toBe("restricted");

    // From now on the person decides here.
    await local.mutate("sessions.setVisibility", { sessionId, scope: "workspace" });
    expect(await shareable()).toHaveLength(2);
  },
);
