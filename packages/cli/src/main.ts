import { RELEASE, VERSION } from "@quillmere/api-client/release.ts";
import { refreshOnlyExpired } from "@quillmere/auth-client/early-refresh.ts";
import { mayExitAfterRequests } from "@quillmere/computer/programs/exit-after-requests.ts";
import { startNothingFromWorkingFolder } from "@quillmere/computer/programs/working-folder.ts";

// Node would else open its debugger to every program on this computer.
process.on("SIGUSR1", () => {});

startNothingFromWorkingFolder(process);
mayExitAfterRequests(process.platform);

const [verb = "help", ...rest] = process.argv.slice(2);

if (verb === "--version") {
  // In one line, so that the app never takes a working copy for an older release.
  console.log(`quillmere ${VERSION}${RELEASE ? "" : " (source checkout)"}`);
} else {
  // The daemon's threads, which ask the service by themselves, still refresh early.
  refreshOnlyExpired();
  // Everything else is loaded only now: the version is asked often.
  void import("./run-verb.ts").then(({ runVerb }) => runVerb(verb, rest, process));
}
