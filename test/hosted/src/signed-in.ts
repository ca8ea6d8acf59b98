import { randomUUID } from "node:crypto";
import { writeClientConfig } from "@quillmere/auth-client/client-config.ts";
import {
  type Credential,
  credentialsPath,
  writeCredentials,
} from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { Person, Workspace } from "./directory.ts";
import { CLIENT_ID } from "./issuer.ts";
import type { HostedService } from "./service.ts";

/** Signs a person in on the computer behind `env`, as if they had just been through the browser. */
export function signIn(
  service: HostedService,
  env: Environment,
  person: Person,
  workspace: Workspace | undefined = service.directory.workspacesOf(person.userId)[0],
): Credential {
  const { userId, name, email } = person;
  const tokens = service.issuer.issue({ id: randomUUID(), userId, orgId: workspace?.orgId });
  const credential: Credential = {
    v: 1,
    issuer: service.url,
    clientId: CLIENT_ID,
    apiUrl: service.url,
    userId,
    displayName: name,
    email,
    ...tokens,
    jwks: service.issuer.keySet(),
    lastVerifiedAt: new Date().toISOString(),
  };
  writeCredentials(credential, credentialsPath(env));
  writeClientConfig(service.url, env);
  return credential;
}

/** Answers the consent page as a person's browser would, and follows it back to the app. */
export async function answerConsent(
  authorizeUrl: string,
  {
    person,
    workspace,
    decision = "allow",
    redirect,
  }: {
    person: Person;
    workspace?: Workspace;
    decision?: "allow" | "deny";
    /** "manual" for a browser that cannot reach the app. */
    redirect?: "manual";
  },
): Promise<Response> {
  const { origin, pathname, searchParams } = new URL(authorizeUrl);
  const form = new URLSearchParams(searchParams);
  form.set("person", person.userId);
  form.set("decision", decision);
  if (workspace) form.set(`workspace-${person.userId}`, workspace.orgId);
  return fetch(`${origin}${pathname}`, { method: "POST", body: form, redirect });
}
