import type {
  AnyPath,
  CallArguments,
  PathAnswer,
  PathInput,
  PathOf,
} from "@quillmere/schema/procedures/contract.ts";

export interface QueryOptions {
  signal?: AbortSignal;
}

export interface MutateOptions extends QueryOptions {
  /** The id of a queued write: the backend does a write with a known id only once. */
  requestId?: string;
}

export interface ProcedureCalls<C> {
  query<Path extends PathOf<C, "query">>(
    path: Path,
    ...rest: CallArguments<PathInput<C, Path>, QueryOptions>
  ): Promise<PathAnswer<C, Path>>;
  query<Path extends string>(
    path: AnyPath<Path>,
    input?: unknown,
    options?: QueryOptions,
  ): Promise<unknown>;
  mutate<Path extends PathOf<C, "mutation">>(
    path: Path,
    ...rest: CallArguments<PathInput<C, Path>, MutateOptions>
  ): Promise<PathAnswer<C, Path>>;
  mutate<Path extends string>(
    path: AnyPath<Path>,
    input?: unknown,
    options?: MutateOptions,
  ): Promise<unknown>;
}

/** The contract's calls by group, then by name: `router.devices.register.mutate(input)`. */
export type ProcedureRouter<C> = {
  [Group in GroupOf<PathOf<C>>]: {
    [Path in PathOf<C> as Path extends `${Group}.${infer Name}` ? Name : never]: {
      [Call in Path extends PathOf<C, "query"> ? "query" : "mutate"]: (
        ...input: CallArguments<PathInput<C, Path>>
      ) => Promise<PathAnswer<C, Path>>;
    };
  };
};

type GroupOf<Path extends string> = Path extends `${infer Group}.${string}` ? Group : never;
