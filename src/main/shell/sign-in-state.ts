import type { Credential } from "@quillmere/auth-client/credential.ts";
import type { Backend, ShellAuth, ShellUser } from "../../shared/shell-state.ts";
import { hostLabel, sameOrigin } from "./web-urls.ts";

const SIGN_IN_ENDED =
  "You were signed out of Quillmere on this Mac. Sign in again: the quillmere command and Quillmere Local use the same sign-in, so this fixes them too.";
export const SIGN_IN_REFUSED = "Quillmere did not accept your sign-in on this Mac. Sign in again.";
export const SIGN_IN_TIMED_OUT = "Sign-in timed out after 5 minutes. Sign in to try again.";

/** The parts of the credential that say who is signed in, and where. */
export type SignInRecord = Pick<
  Credential,
  "userId" | "displayName" | "email" | "apiUrl" | "refreshRejected"
>;

/** What the credential on disk is worth for a backend. */
export function authFor({
  backend,
  credential,
  hostedUrl,
  legacyBoundUrl,
}: {
  backend: Backend;
  credential: SignInRecord | undefined;
  hostedUrl: string | null;
  /** The API that a credential without one of its own was issued for. */
  legacyBoundUrl: string | null;
}): ShellAuth {
  if (backend === "local") return { status: "not-required" };
  if (hostedUrl === null) {
    return { status: "signed-out", reason: "No Quillmere API is configured." };
  }
  if (!credential) return { status: "signed-out" };
  const boundUrl = credential.apiUrl ?? legacyBoundUrl;
  if (boundUrl !== null && !sameOrigin(boundUrl, hostedUrl)) {
    const reason = `Your sign-in is for ${hostLabel(boundUrl)}, not ${hostLabel(hostedUrl)}.`;
    return { status: "signed-out", reason };
  }
  if (credential.refreshRejected) return { status: "signed-out", reason: SIGN_IN_ENDED };
  return { status: "signed-in", user: userOf(credential) };
}

export function userOf({ userId, displayName, email }: SignInRecord): ShellUser {
  return { id: userId, name: displayName ?? null, email: email ?? null };
}

export function isReady(backend: Backend, auth: ShellAuth, isLocalAvailable: boolean): boolean {
  return backend === "local" ? isLocalAvailable : auth.status === "signed-in";
}
