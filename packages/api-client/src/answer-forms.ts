import { ORG_ID } from "@quillmere/schema/ids.ts";
import type { Contract, MachineContract, PathOf } from "@quillmere/schema/procedures/contract.ts";
import { FAULT } from "@quillmere/schema/words.ts";
import { z } from "zod";
import { ProcedureCallError } from "./client-errors.ts";

type AnyPath = PathOf<Contract> | PathOf<MachineContract>;

const Text = z.string().min(1);
const LocalTeam = z.object({ orgId: z.string().regex(ORG_ID), name: Text });

/**
 * The answers that this computer's programs keep or act on, as far as they need them, and counts that
 * a window would draw as "undefined". In the others a missing part fails by itself.
 */
const FORMS: ReadonlyMap<string, z.ZodType> = new Map<AnyPath, z.ZodType>([
  ["localTeams.accept", LocalTeam],
  ["localTeams.create", LocalTeam],
  ["localTeams.invited", z.object({ invitations: z.array(z.object({ id: Text, team: Text })) })],
  ["log.append", z.object({ refused: z.array(z.object({ reason: z.string() })) })],
  ["principals.me", z.object({ principalId: Text })],
  ["principals.workspaces", z.object({ workspaces: z.array(z.unknown()) })],
  ["settings.summary", z.object({ people: z.number(), agents: z.number() })],
  ["workspace.invite", z.object({ email: Text.optional() })],
  [
    "workspace.members",
    z.object({
      members: z.array(z.unknown()),
      invitations: z.array(z.object({ id: Text, email: Text })).nullish(),
    }),
  ],
  ["workspace.rename", z.object({ name: Text })],
]);

/** The same answer. Throws when it has another form than its readers count on. */
export function inForm(path: string, answer: unknown): unknown {
  const form = FORMS.get(path);
  if (!form || form.safeParse(answer).success) return answer;
  throw new ProcedureCallError(FAULT, { data: { httpStatus: 500 } });
}
