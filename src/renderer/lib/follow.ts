/**
 * Hears a value of the background process: what it is now, then each one that is pushed. A failed
 * question leaves it to the pushes. Answers what ends it.
 */
export function follow<Value>(
  subscribe: (listener: (value: Value) => void) => () => void,
  ask: () => Promise<Value>,
  take: (value: Value) => void,
): () => void {
  let isOld = false;
  const end = subscribe((value) => {
    isOld = true;
    take(value);
  });
  // What was pushed while the question was on its way is newer than its answer.
  ask().then(
    (answer) => isOld || take(answer),
    () => {},
  );
  return () => {
    isOld = true;
    end();
  };
}
