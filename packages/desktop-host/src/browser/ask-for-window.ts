import { readlink } from "node:fs/promises";
import { connect } from "node:net";
import path from "node:path";
import { text } from "node:stream/consumers";

/**
 * Asks the browser that runs in the profile for a window without tabs. A second start of the browser
 * hands its arguments over in these words, and then ends: this spares that start. A browser without
 * a screen takes none.
 */
export async function askForWindow(profile: string, url: string): Promise<void> {
  const socket = connect(await readlink(path.join(profile, "SingletonSocket")));
  // "--test-type" keeps the browser's own notes out of the window.
  socket.end(["START", "/", "browser", "--test-type", `--app=${url}`].join("\0"));
  const answer = await text(socket);
  if (answer !== "ACK") throw new Error(`The browser opens no window: ${answer}`);
}
