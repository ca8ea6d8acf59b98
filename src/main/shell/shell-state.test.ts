import { expect, test } from "vitest";
import { resolveHostedWorkspace } from "./base-state.ts";
import { chooseBackend } from "./shell-facts.ts";
import { authFor } from "./sign-in-state.ts";
import { webPathUrl, webUrlFor } from "./web-urls.ts";

const hostedUrl = "https://api.acme.example";

test.each([
  { facts: { forced: " hosted " }, preferred: "local", backend: "hosted" },
  { facts: { forced: "cloud" }, preferred: "local", backend: "local" },
  { facts: { localAvailable: false }, preferred: "local", backend: "hosted" },
  { facts: { hostedUrl: null }, preferred: "hosted", backend: "local" },
  { facts: { localActive: false }, preferred: undefined, backend: "hosted" },
  { facts: { localAvailable: false, localActive: true }, preferred: undefined, backend: "local" },
  { facts: {}, preferred: undefined, backend: "local" },
] as const)("$facts with $preferred preferred shows $backend", ({ facts, preferred, backend }) => {
  const usual = { forced: undefined, localAvailable: true, hostedUrl };
  expect(chooseBackend({ ...usual, ...facts }, preferred)).toBe(backend);
});

const credential = { userId: "u1" };
const other = "https://api.other.example:8443/x";
const boundElsewhere = "Your sign-in is for api.other.example:8443, not api.acme.example.";

test.each([
  { why: "none", credential: undefined, auth: { status: "signed-out" } },
  { why: "one bound to nothing", credential, auth: { status: "signed-in" } },
  {
    why: "one for another API that was also refused",
    credential: { ...credential, apiUrl: other, refreshRejected: { at: "", detail: "" } },
    auth: { status: "signed-out", reason: boundElsewhere },
  },
  {
    why: "one of the old kind for another API",
    credential,
    legacyBoundUrl: other,
    auth: { status: "signed-out", reason: boundElsewhere },
  },
  {
    why: "a refused one",
    credential: { ...credential, refreshRejected: { at: "", detail: "" } },
    auth: { reason: expect.stringMatching(/^You were signed out of Quillmere on this Mac\./) },
  },
])("a credential on disk: $why", ({ auth, legacyBoundUrl = null, ...rest }) => {
  const read = authFor({ backend: "hosted", hostedUrl, legacyBoundUrl, ...rest });
  expect(read).toMatchObject(auth);
});

test.each([
  {
    apiUrl: "https://api-staging.acme.example:8443/v1",
    web: "https://app-staging.acme.example:8443",
  },
  { apiUrl: "https://api.acme.example", web: "https://app.acme.example" },
  { apiUrl: "https://apiary.acme.example", web: "http://fallback" },
  { apiUrl: "http://127.0.0.1:4000", web: "http://fallback" },
  { apiUrl: "no address", web: "http://fallback" },
  { apiUrl: null, web: "http://fallback" },
])("the web app of $apiUrl is $web", ({ apiUrl, web }) => {
  expect(webUrlFor(apiUrl, { explicit: undefined, fallback: "http://fallback" })).toBe(web);
  expect(webUrlFor(apiUrl, { explicit: "https://mine", fallback: "" })).toBe("https://mine");
});

test.each([
  { path: undefined, opens: "" },
  { path: "/settings?tab=a#b", opens: "/settings?tab=a#b" },
  { path: "settings", opens: "" },
  { path: "//evil.example", opens: "" },
  { path: "/\\evil.example", opens: "" },
  { path: "/\t/evil.example", opens: "" },
])("the browser opens $path on the web app's own host", ({ path, opens }) => {
  const opened = webPathUrl("https://app.acme.example/w/1", path);
  expect(opened).toBe(`https://app.acme.example${opens}`);
});

test("a choice counts for the person who made it, and not for the sign-in's own workspace", () => {
  const option = { name: "A", role: null, signIn: false };
  const listed = [
    { ...option, orgId: "org_a" },
    { ...option, orgId: "org_own", signIn: true },
  ];
  const resolve = (orgId: string, account: string | null) =>
    resolveHostedWorkspace(listed, { orgId, userId: "ada" }, account);
  expect(resolve("org_a", "ada")).toEqual({ orgId: "org_a", name: "A" });
  expect(resolve("org_a", "ben")).toBeNull();
  expect(resolve("org_own", "ada")).toBeNull();
  expect(resolve("org_gone", "ada")).toBeNull();
});
