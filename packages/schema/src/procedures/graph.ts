import { z } from "zod";
import { query } from "./procedure.ts";

/** One object that another is linked to. */
export interface GraphNeighbor {
  neighborId: string;
  /** "Item", "Ticket", "Commit", "Decision", "Process", "Commitment", "OwnershipClaim", … */
  neighborType: string;
  /** Its key in the system that it comes from: a ticket's ref, a commit's sha. */
  neighborSourceId: string | null;
  neighborAttributes: Record<string, unknown>;
}

export const graphProcedures = {
  "graph.neighbors": query(z.object({ entityId: z.string().min(1) })).answers<GraphNeighbor[]>(),
};
