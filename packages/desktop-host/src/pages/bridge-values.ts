/** How an end turns bytes into text and back. */
export interface ByteTexts {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

export interface BridgeValues {
  mark(value: unknown): unknown;
  unmark(value: unknown): unknown;
}

/**
 * Marks what JSON drops: `{"$":"u"}` is undefined, `{"$":"b","v":…}` are bytes, and
 * `{"$":"o","v":{…}}` is a record that really has a member `$`.
 *
 * Both ends run this function, the page from its source text: it uses nothing from outside.
 */
export function bridgeValues({ encode, decode }: ByteTexts): BridgeValues {
  const { isArray } = Array;
  const { entries, fromEntries, values } = Object;
  const Bytes = Uint8Array;
  const Buffer = ArrayBuffer;

  /** Most values are: they cross without a copy. */
  function isPlain(value: unknown): boolean {
    if (value === null || typeof value !== "object") return value !== undefined;
    if (isArray(value)) return value.every(isPlain);
    if (value instanceof Bytes || value instanceof Buffer) return false;
    return !("$" in value) && values(value).every(isPlain);
  }

  function marked(value: unknown): unknown {
    if (value === undefined) return { $: "u" };
    if (value === null || typeof value !== "object") return value;
    if (isArray(value)) return value.map(marked);
    if (value instanceof Bytes) return { $: "b", v: encode(value) };
    if (value instanceof Buffer) return { $: "b", v: encode(new Bytes(value)) };
    if ("toJSON" in value) return value; // dates and addresses say themselves how they are written
    const members = fromEntries(entries(value).map(([name, member]) => [name, marked(member)]));
    return "$" in value ? { $: "o", v: members } : members;
  }

  function unmarked(value: unknown): unknown {
    if (value === null || typeof value !== "object") return value;
    if (isArray(value)) return value.map(unmarked);
    if (!("$" in value)) return unmarkedMembers(value);
    if (value.$ === "u" || !("v" in value)) return undefined;
    return value.$ === "b" ? decode(String(value.v)) : unmarkedMembers(value.v);
  }

  function unmarkedMembers(record: unknown): unknown {
    const members = entries(record ?? {});
    return fromEntries(members.map(([name, member]) => [name, unmarked(member)]));
  }

  return {
    mark: (value) => (isPlain(value) ? value : marked(value)),
    unmark: (value) => (isPlain(value) ? value : unmarked(value)),
  };
}
