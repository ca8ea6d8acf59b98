// Runs on whatever Node the machine has. One that is too old could not even read the rest.
const [major, minor] = process.versions.node.split(".").map(Number);
const oldestMinor = { 20: 19, 22: 12 }[major] || 0;

// npm leaves packages out that do not support the Node it runs on: the bundler would lack its native part.
if (major < 20 || major === 21 || minor < oldestMinor) {
  console.error(
    `Quillmere needs Node 20.19, 22.12 or a newer one to start. This is Node ${process.versions.node}.`,
  );
  process.exit(1);
}
void import("./with-own-node.mjs");
