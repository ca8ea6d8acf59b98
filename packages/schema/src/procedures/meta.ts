import { NoInput, query } from "./procedure.ts";

export const metaProcedures = {
  /** What runs in the cloud of a workspace. */
  "meta.capabilities": query(NoInput).answers<{
    hostedRuntime: boolean;
    /** Harness ids. */
    dispatchHarnesses: string[];
    claudeOnPlatformKey: boolean;
  }>(),
};
