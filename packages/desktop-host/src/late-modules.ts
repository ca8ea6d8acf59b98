/**
 * Parts of Node that take milliseconds to load, and that nothing needs before the browser has been
 * started: whoever opens the app waits for that first.
 */
export const lateModules = {
  get crypto() {
    return process.getBuiltinModule("node:crypto");
  },
  get zlib() {
    return process.getBuiltinModule("node:zlib");
  },
};
