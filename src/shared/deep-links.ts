import { ORG_ID } from "@quillmere/schema/ids.ts";
import type { Route } from "@quillmere/schema/places.ts";
import { addressRest, readAddress } from "./place-address.ts";

export const DEEP_LINK_SCHEME = "quillmere";

/** Lengths in UTF-16 units. */
const MAX_LINK = 16_384;
const MAX_WORKSPACE_LINK = 512;

/**
 * The screen that a link names. A link comes from any web page: it only ever picks a screen, and
 * whatever lies outside the grammar names none.
 */
export function parseDeepLink(text: unknown): Route | null {
  const url = typeof text === "string" && text.length <= MAX_LINK ? schemeUrl(text) : null;
  if (!url) return null;
  const [head = "home", ...rest] = segmentsOf(url).flatMap(decodedSegment);
  return readAddress("inLink", head, rest, url.searchParams) ?? null;
}

/** Reading the link gives the same route back, for every route that reading a link can give. */
export const deepLinkFor = (route: Route): string =>
  `${DEEP_LINK_SCHEME}://${route.kind}${addressRest("inLink", route)}`;

/** A link that names a Local workspace to show: a team's org id, or null for Personal. */
export function parseLocalWorkspaceLink(text: unknown): { orgId: string | null } | undefined {
  const url =
    typeof text === "string" && text.length <= MAX_WORKSPACE_LINK ? schemeUrl(text) : null;
  if (url?.search !== "" || url.hash !== "") return undefined;
  const [head, workspace, ...rest] = segmentsOf(url);
  if (head !== "local-workspace" || workspace === undefined || rest.length > 0) return undefined;
  if (workspace === "personal") return { orgId: null };
  return ORG_ID.test(workspace) ? { orgId: workspace } : undefined;
}

/** Hands a local-workspace link to `switchTo`. False for any other text. */
export function takeLocalWorkspaceLink(
  text: unknown,
  switchTo: (orgId: string | null) => void,
): boolean {
  const link = parseLocalWorkspaceLink(text);
  if (link) switchTo(link.orgId);
  return link !== undefined;
}

export function deepLinkFromArgv(argv: readonly string[]): string | undefined {
  return argv.find((argument) => argument.toLowerCase().startsWith(`${DEEP_LINK_SCHEME}:`));
}

function schemeUrl(text: string): URL | null {
  const url = URL.parse(text);
  return url?.protocol === `${DEEP_LINK_SCHEME}:` ? url : null;
}

/** The host counts as the first segment: "quillmere://session/abc" has two. */
function segmentsOf(url: URL): string[] {
  return [url.host, ...url.pathname.split("/")].filter((segment) => segment !== "");
}

function decodedSegment(segment: string): string[] {
  try {
    return [decodeURIComponent(segment)];
  } catch {
    return [];
  }
}
