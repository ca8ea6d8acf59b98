/** The "@" being typed, and what follows it up to the caret. */
export interface Mention {
  start: number;
  query: string;
}

/** How far back a mention can begin. */
const REACH = 60;
/** An "@" inside a word, as in an address, begins none. */
const MENTION = /(?:^|[\s([{])@([^\s@]{0,40})$/;

export function mentionAt(text: string, caret: number): Mention | undefined {
  const query = MENTION.exec(text.slice(Math.max(0, caret - REACH), caret))?.[1];
  return query === undefined ? undefined : { start: caret - query.length - 1, query };
}
