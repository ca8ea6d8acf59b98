import { z } from "zod";
import type { ScriptedCloud } from "./cloud.ts";
import type { Directory } from "./directory.ts";
import type { Faults } from "./faults.ts";
import type { Issuer } from "./issuer.ts";

const Orders = z.strictObject({
  /** Added to those planned; an empty list forgets them all. */
  faults: z
    .array(
      z.strictObject({
        on: z.string().optional(),
        times: z.int().positive().optional(),
        delayMs: z.int().positive().optional(),
        status: z.int().min(400).max(599).optional(),
        drop: z.boolean().optional(),
      }),
    )
    .optional(),
  /** A user id whose sign-ins are over. */
  endSignInsOf: z.string().optional(),
  /** What the cloud sessions of the workspace with this name cost, and whose keys they may use. */
  cloud: z
    .strictObject({
      workspace: z.string(),
      platformWorkspace: z.boolean().optional(),
      claudeCodeOnPlatformKey: z.boolean().optional(),
      costs: z
        .strictObject({
          usd: z.number(),
          sandboxHours: z.number(),
          /** In US dollars. Left out, the caps cannot be read. */
          caps: z
            .strictObject({ compute: z.number().nullable(), tokens: z.number().nullable() })
            .optional(),
        })
        .optional(),
    })
    .optional(),
});

interface Controlled {
  faults: Faults;
  issuer: Issuer;
  cloud: ScriptedCloud;
  directory: Directory;
}

/** Takes orders from outside, for a developer with `curl`: `POST /control` with the JSON above. */
export async function obey(
  request: Request,
  { faults, issuer, cloud, directory }: Controlled,
): Promise<Response | undefined> {
  if (request.method !== "POST" || new URL(request.url).pathname !== "/control") return undefined;
  const orders = Orders.safeParse(await request.json().catch(() => undefined));
  if (!orders.success) {
    return new Response(`${z.prettifyError(orders.error)}\n`, { status: 400 });
  }
  if (orders.data.faults?.length === 0) faults.clear();
  for (const fault of orders.data.faults ?? []) faults.add(fault);
  if (orders.data.endSignInsOf) issuer.endSignIns(orders.data.endSignInsOf);
  const { workspace: name, ...facts } = orders.data.cloud ?? {};
  const workspace = directory.workspaces.find((known) => known.name === name);
  if (workspace) cloud.tell(workspace.workspaceId, facts);
  return new Response(null, { status: 204 });
}
