/*
 * Stands in for three clouds by checking the form of a credential, with no call to any of them.
 * The form check also picks the part that serves as the secret, and the credential is then handed
 * to the keep callback or refused with a text for its provider.
 */
import { createHash } from "node:crypto";
import type { CloudCredential, CloudCredentials } from "@quillmere/backend/model/model-keys.ts";
import type { Workspace } from "@quillmere/backend/read-context.ts";
import { parseJson } from "@quillmere/computer/files/json-file.ts";

/** Keeps a credential that its cloud would take; the secret is what its hint is made of. */
type Keep = (credential: CloudCredential, secret: string, workspace: Workspace) => Kept;
/**
 * What add answers on success, with the refusal taken out of the union.
 */
type Kept = Exclude<Awaited<ReturnType<CloudCredentials["add"]>>, { refusal: string }>;

const ROLE = /^arn:aws:iam::\d{12}:role\/[\w+=,.@/-]+$/;

/** The three clouds that serve Claude. They take what has the form of a credential, but for "wrong". */
export function scriptedClouds(keep: Keep): CloudCredentials {
  return {
    async add(credential, workspace) {
      const secret = secretOf(credential);
      // A credential of the wrong form and one that contains "wrong" get the same refusal. For
      // Bedrock the word is looked for in the role, for Vertex in the account's email, for Foundry
      // in the key.
      if (secret && !secret.includes("wrong")) return keep(credential, secret, workspace);
      return { refusal: REFUSALS[credential.provider] };
    },
    // The externalId is derived from the workspace's id, so asking again gives the same 16
    // characters.
    bedrockSetup: ({ workspaceId }) => ({
      trustPrincipal: "arn:aws:iam::123456789012:root",
      externalId: createHash("sha256").update(workspaceId).digest("hex").slice(0, 16),
    }),
  };
}

const REFUSALS: Record<CloudCredential["provider"], string> = {
  bedrock: "Amazon Bedrock did not let Quillmere take this role. Check its trust policy.",
  vertex: "Google Vertex AI did not accept this service account key.",
  foundry: "Microsoft Foundry did not accept this key for this endpoint.",
};

function secretOf(credential: CloudCredential): string | undefined {
  switch (credential.provider) {
    case "bedrock":
      return ROLE.test(credential.roleArn) ? credential.roleArn : undefined;
    case "vertex": {
      // Object() makes null or undefined an empty object, so the fields can be read and the type
      // check refuses it.
      const { type, client_email: account }: Record<string, unknown> = Object(
        parseJson(credential.serviceAccountJson),
      );
      return type === "service_account" && typeof account === "string" ? account : undefined;
    }
    case "foundry":
      // URL.parse gives null for a malformed address instead of throwing, so that is refused like
      // one without https.
      return URL.parse(credential.endpoint)?.protocol === "https:" ? credential.key : undefined;
  }
}
