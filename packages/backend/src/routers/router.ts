import type {
  Contract,
  MachineContract,
  PathAnswer,
  PathOf,
} from "@quillmere/schema/procedures/contract.ts";
import type { Procedure } from "@quillmere/schema/procedures/procedure.ts";
import type { z } from "zod";
import type { MainContext, ReadContext, WriteContext } from "../context.ts";
import type { Ports } from "../ports.ts";

type Both = Contract & MachineContract;

/** An input after the contract's check, with its defaults filled in. */
type Checked<Path extends keyof Both> =
  Both[Path] extends Procedure<"query" | "mutation", infer Input, unknown>
    ? z.output<Input>
    : never;

type Handlers<Context, Path extends keyof Both> = {
  [P in Path]?: (context: Context, input: Checked<P>) => PathAnswer<Both, P>;
};

type MainHandlers<Context, Path extends keyof Both> = {
  [P in Path]?: (
    context: Context,
    input: Checked<P>,
  ) => PathAnswer<Both, P> | Promise<PathAnswer<Both, P>>;
};

type Followers<Path extends keyof Both> = {
  [P in Path]?: (context: MainContext, input: Checked<P>, answer: PathAnswer<Both, P>) => void;
};

/** The procedures of one group, sorted by the thread that answers them. */
export interface Router {
  /** Quick look-ups out of an index, and what needs memory or a port to the world outside. */
  main?: MainHandlers<MainContext, PathOf<Both>>;
  /** Reads that may take longer than 50 ms: they must not hold up the polls. */
  reader?: Handlers<ReadContext, PathOf<Both, "query">>;
  /** Writes, each in one transaction: its events, the read models and its answer stand together. */
  writer?: Handlers<WriteContext, PathOf<Both, "mutation">>;
  /** What the main thread tells streams and memory once a write stands, in the order of writing. */
  after?: Followers<PathOf<Both, "mutation">>;
  /** What anybody may ask, without credentials: it touches no store. */
  open?: MainHandlers<Ports, PathOf<Both, "query">>;
}
