import { z } from "zod";
import { mutation, query } from "./procedure.ts";

/** How somebody looked at a list, kept under a name. */
export interface SavedView {
  id: string;
  name: string;
  surface: "issues" | "sessions";
  scope: "shared" | "personal";
  /** The reader made it. */
  mine: boolean;
  ownerName?: string;
  updatedAt: string;
  /** The parameters of the list's address. */
  query: Record<string, string>;
}

const OfView = z.object({ id: z.guid() });

export const viewProcedures = {
  "views.delete": mutation(OfView).answers<null>(),
  "views.detail": query(OfView).answers<SavedView>(),
  /** The reader's own and those that others share. */
  "views.list": query(z.object({}).optional()).answers<SavedView[]>(),
};
