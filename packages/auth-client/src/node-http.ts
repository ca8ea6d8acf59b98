/**
 * Node's own `http`. An `import` asks it for everything that it exports, and so also loads the library
 * behind `fetch`: 30 ms, more than Node itself needs to start.
 */
export const http = process.getBuiltinModule("node:http");
