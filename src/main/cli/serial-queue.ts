type SerialQueue = <Result>(task: () => Promise<Result>) => Promise<Result>;

/** Runs one task after the other. Each caller gets its own task's outcome; a failure stops no other. */
export function serialQueue(): SerialQueue {
  let last: Promise<unknown> = Promise.resolve();
  return (task) => {
    const result = last.then(task);
    last = result.catch(() => {});
    return result;
  };
}
