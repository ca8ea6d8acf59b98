/** What the first items of a list came to. */
interface Known<Item, Given, Sum> {
  given: Given;
  items: readonly Item[];
  sum: Sum;
}

/**
 * Adds up a list that grows at its end, as a conversation does: what its first items came to is
 * kept, so that one more costs one step. Only `add` may change what the fold answers.
 */
export function growingFold<Item extends object, Given, Sum>(
  start: (given: Given) => Sum,
  add: (sum: Sum, item: Item) => void,
) {
  /** By the first item of each list. */
  const all = new WeakMap<Item, Known<Item, Given, Sum>>();
  return (items: readonly Item[], given: Given): Sum => {
    const [first] = items;
    const last = first && all.get(first);
    const isGrown =
      last?.given === given && last?.items.every((item, place) => item === items[place]);
    const known = last && isGrown ? last : { given, items: [], sum: start(given) };
    for (const item of items.slice(known.items.length)) add(known.sum, item);
    if (first) all.set(first, { ...known, items });
    return known.sum;
  };
}
