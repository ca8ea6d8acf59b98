import { joinNames } from "@quillmere/schema/words.ts";
import { findMentionToken, overlaps, type Span } from "./mention-token.ts";

/** One mention as it is stored with a message. */
interface StoredMention {
  id: string;
  /** "agent"; every other kind is a person. */
  kind: string;
  /** Where its "@" stands, in UTF-16 units. Older messages have ids only. */
  at?: number;
  length?: number;
}

export interface MentionReader {
  meId?: string | null;
  /** The current name, after any renaming. */
  nameOf: (id: string) => string | null | undefined;
}

export type MentionTone = "you" | "person" | "agent";

export interface UnplacedMention {
  id: string;
  kind: string;
  tone: MentionTone;
  name?: string;
}

export interface PlacedMention extends UnplacedMention, Span {
  /** "@" and the current name, or what the text says for somebody without one. */
  label: string;
}

export interface MentionLayout {
  /** In the order of the text; they never overlap. */
  placed: PlacedMention[];
  unplaced: UnplacedMention[];
}

/** The mentions that a stored value holds. Whatever is malformed is no mention. */
export function storedMentions(value: unknown): StoredMention[] {
  if (!Array.isArray(value)) return [];
  const byId = new Map<string, StoredMention>();
  for (const mention of value.flatMap(storedMention)) {
    if (!byId.has(mention.id)) byId.set(mention.id, mention);
  }
  return [...byId.values()];
}

function storedMention(entry: unknown): StoredMention[] {
  if (typeof entry !== "object" || entry === null) return [];
  const { id, kind, at, length } = Object.fromEntries(Object.entries(entry));
  if (typeof id !== "string" || id === "" || typeof kind !== "string") return [];
  return [{ id, kind, at: numberOf(at), length: numberOf(length) }];
}

function numberOf(value: unknown): number | undefined {
  return typeof value === "number" ? value : undefined;
}

/** Places every stored mention in the text: by its stored span, else by the current name. */
export function layoutMentions(
  text: string,
  mentions: unknown,
  { meId, nameOf }: MentionReader,
): MentionLayout {
  const spans = new Map<string, Span>();
  const stored = storedMentions(mentions).map((mention) => ({
    ...mention,
    tone: toneOf(mention, meId),
    name: nameOf(mention.id)?.trim() || undefined,
  }));

  for (const mention of stored) {
    const span = validSpan(text, mention);
    if (span && !overlaps(span, [...spans.values()])) spans.set(mention.id, span);
  }
  for (const { id, name } of stored) {
    const span = spans.has(id)
      ? undefined
      : findMentionToken(text, name ?? "", [...spans.values()]);
    if (span) spans.set(id, span);
  }

  const layout: MentionLayout = { placed: [], unplaced: [] };
  for (const { id, kind, tone, name } of stored) {
    const span = spans.get(id);
    const mention = { id, kind, tone, name };
    if (!span) layout.unplaced.push(mention);
    else {
      const label = name ? `@${name}` : text.slice(span.start, span.end);
      layout.placed.push({ ...mention, ...span, label });
    }
  }
  layout.placed.sort((a, b) => a.start - b.start);
  return layout;
}

function toneOf({ id, kind }: StoredMention, meId: string | null | undefined): MentionTone {
  if (kind === "agent") return "agent";
  return id === meId ? "you" : "person";
}

/** The stored span, unless it does not fit the text. */
function validSpan(text: string, { at, length }: StoredMention): Span | undefined {
  const isWhole = Number.isInteger(at) && Number.isInteger(length);
  if (!isWhole || at === undefined || length === undefined) return undefined;
  const end = at + length;
  return at >= 0 && length >= 2 && end <= text.length && text[at] === "@"
    ? { start: at, end }
    : undefined;
}

/** Names those who stand nowhere in the text, so that nobody who was told goes unshown. */
export function unplacedSentence(unplaced: readonly UnplacedMention[]): string | undefined {
  const names = unplaced.map(({ tone, name }) => {
    if (tone === "you") return "you";
    return name ?? (tone === "agent" ? "an agent" : "someone");
  });
  return names.length === 0 ? undefined : `Mentioned ${joinNames(names)}`;
}
