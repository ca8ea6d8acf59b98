import type { AttentionPresence } from "@quillmere/schema/attention.ts";
import type { CliConfig } from "@quillmere/schema/procedures/auth.ts";

/**
 * The world outside the store, as the program that serves it hands it in. A port that is missing
 * is honest: its procedures say what does not work here.
 */
export interface Ports {
  clock(): number;
  /** How clients sign in with the hosted service. */
  signIn?: CliConfig;
  /** The text of a git object in a repository of this computer. */
  readBlob?(root: string, objectId: string): Promise<string | undefined>;
  /** What teammates' computers last told of their sessions. */
  teammates?(): AttentionPresence[];
}
