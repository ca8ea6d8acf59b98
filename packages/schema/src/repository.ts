/** The scp-like spelling of a remote: "git@host:owner/name". Groups: host, path. */
export const SCP_LIKE = /^(?:[^@/\s]+@)?([A-Za-z0-9.-]+):(?!\/\/)([^\s]+)$/;

const HOSTED_SCHEMES = new Set(["https:", "http:", "ssh:", "git:", "git+ssh:", "ssh+git:"]);
const DOTTED_HOST = /^[a-z0-9.-]+\.[a-z0-9-]+$/;
const HOST_SEGMENT = /^[A-Za-z0-9-]+(?:\.[A-Za-z0-9-]+)+$/;
const SEGMENT = /^[A-Za-z0-9._~-]+$/;

/** The one way to name and to join a session's repository. */
export interface RepositoryIdentity {
  /** "acme/api"; an owner can have several segments. */
  fullName: string;
  owner: string;
  name: string;
  /** Key of every map and join by repository. */
  key: string;
}

/** A hosted remote as "https://host/owner/name", free of credentials; none for anything else. */
export function sanitizeRemoteUrl(raw: string | null | undefined): string | undefined {
  const remote = remoteParts(raw?.trim() ?? "");
  const host = remote?.host.toLowerCase() ?? "";
  if (!remote || !DOTTED_HOST.test(host)) return undefined;

  const segments = remote.path
    .replace(/\.git\/?$/, "")
    .split("/")
    .filter((segment) => segment !== "");
  if (segments.length < 2 || !segments.every(isSegment)) return undefined;
  return `https://${host}/${segments.join("/")}`;
}

/** The repository that a recorded value names: a remote or "owner/name", never a folder. */
export function repositoryIdentity(raw: unknown): RepositoryIdentity | undefined {
  const value = typeof raw === "string" ? raw.trim() : "";
  if (value === "" || value.includes("\\")) return undefined;

  const segments = isRemote(value) ? remoteSegments(value) : plainSegments(value);
  const name = segments.at(-1)?.replace(/\.git$/i, "") ?? "";
  const owners = segments.slice(0, -1);
  if (owners.length === 0 || ![...owners, name].every(isSegment)) return undefined;

  // "local/<name>" stands for a remote on disk, which nobody else has.
  const owner = owners.join("/");
  if (owner.toLowerCase() === "local") return undefined;
  const fullName = `${owner}/${name}`;
  return { fullName, owner, name, key: repositoryKey(fullName) };
}

/** A session's repository, from its attributes. */
export function sessionRepository(
  attributes: Readonly<Record<string, unknown>>,
): RepositoryIdentity | undefined {
  return repositoryIdentity(attributes.repository) ?? repositoryIdentity(attributes.repo);
}

export function sessionRepositoryName(
  attributes: Readonly<Record<string, unknown>>,
): string | undefined {
  return sessionRepository(attributes)?.name;
}

/** What each repository of one list is called, by key: its name alone where that is enough. */
export function repositoryLabels(identities: Iterable<RepositoryIdentity>): Map<string, string> {
  const byKey = new Map<string, RepositoryIdentity>();
  for (const identity of identities) {
    if (!byKey.has(identity.key)) byKey.set(identity.key, identity);
  }
  const timesUsed = new Map<string, number>();
  for (const { name } of byKey.values()) {
    timesUsed.set(name.toLowerCase(), (timesUsed.get(name.toLowerCase()) ?? 0) + 1);
  }
  const labelOf = ({ name, fullName }: RepositoryIdentity) =>
    timesUsed.get(name.toLowerCase()) === 1 ? name : fullName;
  return new Map([...byKey].map(([key, identity]) => [key, labelOf(identity)]));
}

export function repositoryKey(fullName: string): string {
  return fullName.normalize("NFC").toLowerCase();
}

function remoteParts(remote: string): { host: string; path: string } | undefined {
  const scpLike = remote.includes("://") ? null : SCP_LIKE.exec(remote);
  if (scpLike) return { host: scpLike[1] ?? "", path: scpLike[2] ?? "" };
  const url = URL.parse(remote);
  return url && HOSTED_SCHEMES.has(url.protocol)
    ? { host: url.hostname, path: url.pathname }
    : undefined;
}

/** "://", or "user@host:" before the first slash or white space. */
export function isRemote(value: string): boolean {
  if (value.includes("://")) return true;
  const [start = ""] = value.split(/[/\s]/, 1);
  const at = start.indexOf("@", 1);
  return at !== -1 && start.lastIndexOf(":") > at + 1;
}

function remoteSegments(remote: string): string[] {
  return sanitizeRemoteUrl(remote)?.split("/").slice(3) ?? [];
}

/** The segments of "owner/name" or "host/owner/name"; none for a path. */
function plainSegments(value: string): string[] {
  if (/^(?:[/.]|[A-Za-z]:)/.test(value)) return [];
  const segments = value.split("/");
  while (segments.at(-1) === "") segments.pop();
  const isHostQualified = segments.length >= 3 && HOST_SEGMENT.test(segments[0] ?? "");
  return isHostQualified ? segments.slice(1) : segments;
}

function isSegment(text: string): boolean {
  return SEGMENT.test(text) && text !== "." && text !== "..";
}
