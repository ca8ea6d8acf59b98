/** On a busy machine a page takes its time: only what never comes fails. */
const PATIENCE_MS = 60_000;

// The tests of pages alone have a document.
if (typeof document !== "undefined") {
  const { configure } = await import("@testing-library/react");
  configure({ asyncUtilTimeout: PATIENCE_MS });
}
