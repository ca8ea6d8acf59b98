import type {
  SharedSessionCopy,
  TeammateMemoryHit,
  TeammatePublishedRow,
} from "@quillmere/schema/bridge/teammates.ts";
import { understoodList } from "@quillmere/schema/understood-list.ts";
import { z } from "zod";

/** A folder of this computer, which no window gets to know. */
interface InFolder {
  root: string;
}

const ListedSession = passed<TeammatePublishedRow & InFolder>(
  z.object({ owner: z.string(), sessionId: z.string(), root: z.string() }),
);
const ProblemRepository = z.object({
  repo: z.string().optional().catch(undefined),
  root: z.string().catch(""),
  error: z.string().min(1),
});

export const ListAnswer = z.object({
  v: z.literal(1),
  sessions: understoodList(ListedSession),
  repos: understoodList(ProblemRepository).catch([]),
});

export const OpenAnswer = z.object({
  v: z.literal(1),
  summary: passed<SharedSessionCopy["summary"] & InFolder>(z.object({})),
  tail: passed<SharedSessionCopy["tail"]>(z.object({})),
});

const Text = z.string().catch("");
const Hit: z.ZodType<TeammateMemoryHit> = z.object({
  cid: z.string(),
  statement: z.string(),
  type: Text,
  by: Text,
  owner: Text,
  repo: Text,
  session: z.string().nullable().catch(null),
  cites: understoodList(z.string()).catch([]),
  published: Text,
});
export const SearchAnswer = z.object({ v: z.literal(1), hits: understoodList(Hit) });

/** A record of which only a part is checked here: the rest passes to the window as it came. */
function passed<Passed>(checked: z.ZodType) {
  return z.custom<Passed>((value) => checked.safeParse(value).success);
}
