/**
 * An attachment as a message's text cites it, "[Image #1: /path/a.png]". Captures: the kind word,
 * the number and the location. Being global it keeps a position: use it with `matchAll`. Without
 * the location's limit, a long text full of open markers would take minutes.
 */
export const ATTACHMENT_MARKER = /\[(Image|PDF|File) #(\d+): ([^\]\r\n]{1,1024})\]/g;

const HOSTED_LOCATION = /^attachment:([0-9a-f]{64})\/(.+)$/s;

/** The stored bytes that a marker's location names, or null when it is a path. */
export function parseHostedLocation(location: string): { sha256: string; name: string } | null {
  const [, sha256, name] = HOSTED_LOCATION.exec(location) ?? [];
  return sha256 && name ? { sha256, name } : null;
}
