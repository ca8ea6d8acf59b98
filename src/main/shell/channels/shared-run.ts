/** Work that must not run twice at once: whoever asks meanwhile gets the answer of the run under way. */
export function sharedRun<Answer>(): (start: () => Promise<Answer>) => Promise<Answer> {
  let running: Promise<Answer> | undefined;
  return (start) => {
    running ??= start().finally(() => {
      running = undefined;
    });
    return running;
  };
}
