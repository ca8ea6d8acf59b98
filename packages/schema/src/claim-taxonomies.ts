import { z } from "zod";
import { filled, positive } from "./events/fields.ts";
import { ClaimTypeName } from "./memory-claims.ts";

/** Read by the extractor and by people who review its claims. */
export const ClaimTypeDef = z.object({
  name: ClaimTypeName,
  definition: filled,
  examples: z.array(filled).default([]),
  /** Near misses: they show where the type ends. */
  notThis: z.array(filled).default([]),
});
export type ClaimTypeDef = z.infer<typeof ClaimTypeDef>;

/** The types of claim that an extractor works to. */
export const Taxonomy = z
  .object({ id: filled, version: positive, types: z.array(ClaimTypeDef).min(1) })
  .refine(({ types }) => new Set(types.map((type) => type.name)).size === types.length, {
    error: "a taxonomy names each type once",
  });
export type Taxonomy = z.infer<typeof Taxonomy>;

export const CORE_TAXONOMY = Taxonomy.parse({
  id: "core",
  version: 1,
  types: [
    {
      name: "Decision",
      definition:
        "A durable choice the team made: what was chosen, and when the session states them, the alternative rejected and the reason. It must still matter after this session ends.",
      examples: [
        "Invoices are numbered per country, not globally, because two tax offices demand gapless series.",
        "The queue stays in Postgres; a broker was rejected since one more service needs somebody on call.",
      ],
      notThis: [
        "A plan the session did not adopt: moving the job runner to its own repository was only discussed.",
        "A one-off detail with no lasting consequence: the helper was put above the function that calls it.",
      ],
    },
    {
      name: "DeadEnd",
      definition:
        "An approach that was tried and abandoned, stated with why it did not work and, when known, what replaced it. The test: would someone re-trying it waste real time?",
      examples: [
        "Streaming the export straight from the replica was given up: long reads are cancelled there after 30 seconds. It is written to a file first.",
        "Caching sessions in the browser's storage failed in private windows, where it is emptied on every start.",
      ],
      notThis: [
        "A failing test that was then fixed.",
        "A command retried after a typo, or a tool call that failed once and then worked.",
      ],
    },
    {
      name: "Fact",
      definition:
        "A durable truth about the system, its code, infrastructure, tools or environment that someone would otherwise have to rediscover: where something lives, how something behaves, a limit, a measured number, a trap and its cause.",
      examples: [
        "The payment sandbox answers 200 with an error in the body when a card is declined.",
        "Search needs 1.2 GB of memory for 3 million documents.",
        "The staging database is rebuilt every Monday at 04:00 UTC, so test accounts do not survive.",
      ],
      notThis: [
        "Something true only for this session: a temporary branch, a process id, a local path.",
        "A Decision told again as if it were a property of the system.",
      ],
    },
    {
      name: "Process",
      definition:
        "How work is done here: a rule, a convention, a required order of steps, or a procedure someone should follow next time.",
      examples: [
        "A migration ships one release before the code that needs it.",
        "Changes to the public API get a line in the changelog and a review by the platform team.",
      ],
      notThis: ["Steps specific to one task that will not recur."],
    },
    {
      name: "Outcome",
      definition:
        "Work that was completed: what shipped, merged, was fixed, or was measured, with the date or ticket when the session states it.",
      examples: [
        "The login page loads in 0.8 s, down from 2.1 s (W-212).",
        "Refunds in foreign currencies are rounded correctly since the release of 3 March.",
      ],
      notThis: ["Work planned or started but not finished."],
    },
    {
      name: "OwnershipClaim",
      definition: "Who owns, decides, or is responsible for something, as the session states it.",
      examples: [
        "Mara decides what goes into the weekly release.",
        "The data team owns the events schema; others propose changes to it.",
      ],
      notThis: ["Who happened to write a message."],
    },
    {
      name: "Commitment",
      definition:
        "Something someone committed to do later, not yet done at the end of the session, with its deadline if stated.",
      examples: [
        "Jon rotates the signing key before the end of May.",
        "The old import endpoint is removed once the last partner has moved.",
      ],
      notThis: ["Work the session itself went on to complete."],
    },
  ],
});

export const DISTILLATE_TAXONOMY = Taxonomy.parse({
  id: "distillate",
  version: 1,
  types: [
    {
      name: "Outcome",
      definition: "What a work session concluded: the work it performed and finished.",
    },
    { name: "Decision", definition: "A durable choice made during a session." },
    {
      name: "DeadEnd",
      definition: "An approach a session tried and abandoned, with the reason.",
    },
    { name: "OpenQuestion", definition: "Something a session explicitly left unresolved." },
  ],
});
