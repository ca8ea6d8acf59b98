/**
 * Characters that show nothing: they can turn the order of words on a screen around, or hold words that
 * only a model reads. Joiners and variants of signs have a use, but never three in a row.
 */
const UNSEEN =
  /\p{Default_Ignorable_Code_Point}{3,}|(?!\u200C|\u200D|\uFE0E|\uFE0F)\p{Default_Ignorable_Code_Point}/gu;

/** The text as a person sees it. Whatever becomes a prompt goes through here. */
export function visibleText(text: string): string {
  return text.replace(UNSEEN, "");
}

/** For whoever has to know that there is more than they see. */
export function markedText(text: string): string {
  return text.replace(UNSEEN, "\uFFFD");
}
