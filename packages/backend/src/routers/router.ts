import type { PathAnswer, PathOf } from "@quillmere/schema/procedures/contract.ts";
import type { Procedure } from "@quillmere/schema/procedures/procedure.ts";
import type { z } from "zod";
import type { MainContext, WriteContext } from "../context.ts";
import type { Ports } from "../ports.ts";
import type { ReadContext } from "../read-context.ts";
import type { Procedures } from "./procedures.ts";

/** An input after the contract's check, with its defaults filled in. */
type Checked<Path extends keyof Procedures> =
  Procedures[Path] extends Procedure<"query" | "mutation", infer Input, unknown>
    ? z.output<Input>
    : never;

type Handlers<Context, Path extends keyof Procedures> = {
  [P in Path]?: (context: Context, input: Checked<P>) => PathAnswer<Procedures, P>;
};

type MainHandlers<Context, Path extends keyof Procedures> = {
  [P in Path]?: (
    context: Context,
    input: Checked<P>,
  ) => PathAnswer<Procedures, P> | Promise<PathAnswer<Procedures, P>>;
};

type Heralds<Path extends keyof Procedures> = {
  [P in Path]?: (context: MainContext, input: Checked<P>) => Promise<void>;
};

type Followers<Path extends keyof Procedures> = {
  [P in Path]?: (
    context: MainContext,
    input: Checked<P>,
    answer: PathAnswer<Procedures, P>,
  ) => void;
};

/** The procedures of one group, sorted by the thread that answers them. */
export interface Router {
  /** Quick look-ups out of an index, and what needs memory or a port to the world outside. */
  main?: MainHandlers<MainContext, PathOf<Procedures>>;
  /** Reads that may take longer than 50 ms: they must not hold up the polls. */
  reader?: Handlers<ReadContext, PathOf<Procedures, "query">>;
  /** Writes, each in one transaction: its events, the read models and its answer stand together. */
  writer?: Handlers<WriteContext, PathOf<Procedures, "mutation">>;
  /** What the world outside has to take before a write of the same name. It may refuse. */
  before?: Heralds<PathOf<Procedures, "mutation">>;
  /** What the main thread tells streams and memory once a write stands, in the order of writing. */
  after?: Followers<PathOf<Procedures, "mutation">>;
  /** What anybody may ask, without credentials: it touches no store. */
  open?: MainHandlers<Ports, PathOf<Procedures, "query">>;
}
