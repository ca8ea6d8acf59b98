/**
 * What `git cat-file --batch` printed, by object id: `8854f51b… blob 5611` and so many bytes for each. Objects
 * that are not there are left out.
 */
export function objectsIn(answer: Buffer): Map<string, Buffer> {
  const objects = new Map<string, Buffer>();
  for (let at = 0; at < answer.length; ) {
    const head = answer.indexOf("\n", at);
    const [id = "", , size] = answer.toString("latin1", at, head).split(" ");
    // "… missing" and "… ambiguous" have no size, and nothing below them.
    const end = size === undefined ? head : head + 1 + Number(size);
    if (size !== undefined) objects.set(id, answer.subarray(head + 1, end));
    at = end + 1;
  }
  return objects;
}
