/*
 * Runs one hosted service against a scripted model and checks what Settings reads back: spending
 * caps, and the credentials that a workspace brings for its model providers. The tests share the
 * service and the model, so each case opens a workspace under its own name to keep its state
 * apart. Changes go in through the client's procedures, through `/control` for the cloud's side,
 * and in one test through a turn. The results are then read from `costs.workspace` and
 * `modelKeys.status`.
 */
import type { ModelKeyInput } from "@quillmere/schema/procedures/model-keys.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import { assistantFor } from "./model/assistant-for.ts";
import { SCRIPTED_KEY, ScriptedModel } from "./model/scripted-model.ts";
import { HostedService } from "./service.ts";
import { signIn } from "./signed-in.ts";
import { apiOf, homeOf } from "./test-clients.ts";

/** Whatever Settings can show of a hosted workspace, this service brings about. */
let service: HostedService;
const model = new ScriptedModel((request) => assistantFor(request) ?? {});
beforeAll(async () => {
  // The model starts first because the service takes its address from the environment at its own
  // start.
  const url = await model.start();
  // The model refuses the service's own key.
  const env = { QUILLMERE_ANTHROPIC_API_KEY: "sk-expired" };
  service = await HostedService.start({
    env: { ...env, QUILLMERE_ANTHROPIC_URL: url, QUILLMERE_OPENAI_URL: url },
  });
});
afterAll(async () => {
  // The service stops before the model, so it is not left running with nothing to call.
  await service.stop();
  model.stop();
});

function openWorkspace(name: string) {
  const ana = service.directory.addPerson(`Ana of ${name}`);
  const workspace = service.directory.addWorkspace(name, [ana]);
  return { ana, workspace, api: apiOf(ana, service) };
}

const order = (orders: unknown) =>
  fetch(`${service.url}/control`, { method: "POST", body: JSON.stringify(orders) });

test.each([
  { told: undefined, guards: "off", capUsd: null },
  { told: { costs: { usd: 4, sandboxHours: 3.5 } }, guards: "unavailable", capUsd: null },
  {
    told: { costs: { usd: 4, sandboxHours: 3.5, caps: { compute: 5, tokens: null } } },
    guards: "live",
    capUsd: 5,
  },
])("a workspace's caps are $guards", async ({ told, guards, capUsd }) => {
  const name = `Caps ${guards}`;
  const { api } = openWorkspace(name);
  // The first row sends no order, so it shows a workspace as it is when just created.
  if (told) await order({ cloud: { workspace: name, platformWorkspace: true, ...told } });
  const { compute, tokens, ...cost } = await api.query("costs.workspace");
  expect(cost.guards).toBe(guards);
  // Costs without `caps` still count the 4 dollars but show a null cap; only the row with
  // `compute: 5` shows 5.
  expect(compute).toMatchObject({ usd: told ? 4 : 0, capUsd });
  expect(tokens.capUsd).toBeNull();
  expect(await api.query("modelKeys.status")).toMatchObject({
    hostedRuns: told !== undefined,
    platformWorkspace: told !== undefined,
  });
});

const account = { type: "service_account", client_email: "runs@harbor.example" };

test.each<[ModelKeyInput, Partial<Record<string, string>>, string]>([
  [{ provider: "anthropic", key: SCRIPTED_KEY }, { key: "wrong" }, "…pted"],
  [{ provider: "openai", key: SCRIPTED_KEY }, { key: "wrong" }, "…pted"],
  [
    { provider: "bedrock", roleArn: "arn:aws:iam::123456789012:role/Runs", region: "us-east-1" },
    { roleArn: "Runs" },
    "…Runs",
  ],
  [
    { provider: "vertex", serviceAccountJson: JSON.stringify(account), region: "global" },
    { serviceAccountJson: "{}" },
    "…mple",
  ],
  [
    { provider: "foundry", endpoint: "https://harbor.example/anthropic", key: "fd-1234" },
    { endpoint: "harbor" },
    "…1234",
  ],
])("a workspace brings a credential, tried first: %j", async (credential, wrong, hint) => {
  const { provider } = credential;
  const { ana, api } = openWorkspace(`Keys ${provider}`);
  // `wrong` is spread last, so it replaces one field and leaves the rest valid: the foundry row
  // sends its real key with the endpoint "harbor".
  const refused = api.mutate("modelKeys.add", { ...credential, ...wrong });
  await expect(refused).rejects.toThrow(/did not (accept|let)/);
  // The hint is the end of the part that names the credential: "fd-1234" gives "…1234", and the
  // vertex row takes it from the account's `client_email`, not from the end of the JSON.
  expect(await api.mutate("modelKeys.add", credential)).toEqual({ hint });
  const entryNow = async () => (await api.query("modelKeys.status"))[provider];
  expect(await entryNow()).toMatchObject({ connected: true, hint, addedBy: { name: ana.name } });
  await api.mutate("modelKeys.remove", { provider });
  expect(await entryNow()).toMatchObject({ connected: false });
});

test("a credential that its provider refuses later says so until another one comes", async () => {
  const { ana, api } = openWorkspace("Refused");
  const role = { provider: "bedrock", region: "us-east-1" } as const;
  const roleArn = "arn:aws:iam::123456789012:role/Old";
  await api.mutate("modelKeys.add", { ...role, roleArn });
  // `homeOf` has already signed this person in but returns only the environment; signing in again
  // gives the access token that the turn needs.
  const { accessToken } = signIn(service, homeOf(ana, service), ana);
  const answer = await fetch(`${service.url}/wendrel/turn`, {
    method: "POST",
    headers: { authorization: `Bearer ${accessToken}` },
    body: JSON.stringify({ question: "Catch me up", accepts: [] }),
  });
  // Reads the answer to its end, so that the status is not asked for while the turn is still being
  // answered.
  await answer.text();
  const refusal = async () => (await api.query("modelKeys.status")).bedrock?.rejected;
  expect(await refusal()).toEqual({ status: 401 });
  // The new role is added over the refused one without a removal in between, and that alone clears
  // `rejected`.
  await api.mutate("modelKeys.add", { ...role, roleArn: roleArn.replace("Old", "New") });
  expect(await refusal()).toBeUndefined();
  // A provider's refusal must not be recorded as a fault of the backend.
  expect(service.backendFaults).toEqual([]);
});
