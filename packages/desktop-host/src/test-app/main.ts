// A small app on the real host, for tests that start it, kill it and start it again.
// Its profile folder is the first argument; it writes one JSON line for each thing that happens.
import { createDesktopHost } from "../create.ts";

const [, , profile = "", ...rest] = process.argv;
const pages = `${import.meta.dirname}/../test-pages`;
const tell = (...news: unknown[]) => process.stdout.write(`${JSON.stringify(news)}\n`);

const { system, windows } = createDesktopHost({
  name: "Quillmere",
  scheme: "quillmere",
  pages,
  bridgeScript: `${pages}/bridge.txt`,
  icon: new Uint8Array(),
  env: process.env,
});
system.profileFolder = profile;
try {
  const isFirst = await system.claimInstance((argv) => {
    tell("second", argv.slice(3));
    const isEnding = argv.includes("--replace");
    if (isEnding) setTimeout(() => system.exit(0), 300);
    return !isEnding;
  });
  if (!isFirst) system.exit(0);
  await system.start({ unseen: !process.env.DISPLAY });
  const window = windows.create({
    page: "index.html",
    title: "Quillmere",
    width: 800,
    height: 600,
    background: "white",
  });
  window.on("loaded", () => tell("loaded", rest));
} catch (error) {
  tell("failed", error instanceof Error ? error.message : error);
  system.exit(1);
}
