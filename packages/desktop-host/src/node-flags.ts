/** What Node is told when it runs the app. */
export const NODE_FLAGS = [
  "--enable-source-maps",
  "--disable-sigusr1", // it would open Node's debugger to every program on this computer
  // In megabytes. Node would collect four times as much before it frees what messages have left.
  "--max-semi-space-size=4",
];
