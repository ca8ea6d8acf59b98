/** An opaque id that some providers copy into a person's empty name. Short handles don't match. */
const PROVIDER_USER_ID = /^[a-z]{2,8}_[A-Za-z0-9]{16,}$/;

/** What the sign-in layer stores in place of a missing name. */
const GENERIC_NAME = "Signed-in user";

export const NOT_SIGNED_IN_LABEL = "Not signed in";

export interface PersonLabelOptions {
  backend: "local" | "hosted";
  /** The signed-in person; on Local too, they come before the device. */
  account?: { name?: string | null; email?: string | null } | null;
  deviceName?: string | null;
}

/** Who is at the keyboard, as every client says it. */
export function personLabel({ backend, account, deviceName }: PersonLabelOptions): string {
  const person = shown(account?.name) ?? shown(account?.email);
  if (person) return person;
  return backend === "local" ? (shown(deviceName) ?? "This device") : NOT_SIGNED_IN_LABEL;
}

export function looksLikeProviderUserId(text: string): boolean {
  return PROVIDER_USER_ID.test(text);
}

/** The text without white space around it; blank text is none. */
export function clean(text: string | null | undefined): string | undefined {
  return text?.trim() || undefined;
}

/** The candidate, unless it is an id: some providers copy the id into an empty profile's name. */
export function usable(candidate: string | undefined, userId?: string): string | undefined {
  if (!candidate || looksLikeProviderUserId(candidate) || candidate === userId) return undefined;
  return candidate;
}

/** A name worth showing. */
export function shown(value: unknown): string | undefined {
  const name = typeof value === "string" ? usable(clean(value)) : undefined;
  return name === GENERIC_NAME ? undefined : name;
}
