import { findGitCheckoutRoot } from "@quillmere/api-client/git-checkout.ts";
import { gitText } from "@quillmere/capture/git.ts";
import type { Surroundings } from "./command.ts";

/** The main checkout that a command is run in. Without one the command has nothing to do. */
export async function repositoryHere({
  cwd,
  env,
}: Pick<Surroundings, "cwd" | "env">): Promise<string> {
  const root = await findGitCheckoutRoot(cwd);
  if (root) return root;
  throw new Error(
    (await gitText({ folder: "/", env }, "--version"))
      ? "This folder is not in a git repository, so there is nothing to save sessions for."
      : "Git could not be found on this computer. Install it, then try again.",
  );
}
