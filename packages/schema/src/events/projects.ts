import { z } from "zod";
import { GitHubFullName } from "../github.ts";
import { PrincipalRef } from "./envelope.ts";
import { changesMoreThan, filled, inSession, inWorkspace, positive, trimmed } from "./fields.ts";
import { inItem } from "./items.ts";

/** The project's colour, in degrees. */
export const ProjectHue = z.int().min(0).max(359);
export type ProjectHue = z.infer<typeof ProjectHue>;

export const ProjectName = trimmed(1, 80);
export type ProjectName = z.infer<typeof ProjectName>;

/** In the order in which they were chosen. */
export const ProjectLeads = z.array(PrincipalRef).max(20);
export type ProjectLeads = z.infer<typeof ProjectLeads>;

const inProject = { projectId: z.guid(), ...inWorkspace };
const description = z.string().max(20_000).optional();

/** `leads` wins over `lead`, its first one, which readers from before the list still show. */
export const ProjectCreated = z.object({
  ...inProject,
  name: ProjectName,
  description,
  hue: ProjectHue.optional(),
  lead: PrincipalRef.optional(),
  leads: ProjectLeads.optional(),
});
export type ProjectCreated = z.infer<typeof ProjectCreated>;

export const ProjectUpdated = z
  .object({
    ...inProject,
    name: ProjectName.optional(),
    description,
    hue: ProjectHue.optional(),
    lead: PrincipalRef.nullable().optional(),
    leads: ProjectLeads.optional(),
  })
  .refine(changesMoreThan(inProject), { error: "a project update must change at least one field" });
export type ProjectUpdated = z.infer<typeof ProjectUpdated>;

export const ProjectArchived = z.object({ ...inProject, archived: z.boolean().default(true) });
export type ProjectArchived = z.infer<typeof ProjectArchived>;

export const ProjectDeleted = z.object({ ...inProject, name: filled });
export type ProjectDeleted = z.infer<typeof ProjectDeleted>;

/** Null: the item is in no project. */
export const ItemProjectSet = z.object({ ...inItem, projectId: z.guid().nullable() });
export type ItemProjectSet = z.infer<typeof ItemProjectSet>;

export const SessionProjectSet = z.object({ ...inSession, projectId: z.guid().nullable() });
export type SessionProjectSet = z.infer<typeof SessionProjectSet>;

export const ProjectRepositoryLinked = z.object({
  ...inProject,
  /** Absent only for a repository known by name alone. */
  repositoryId: positive.optional(),
  fullName: GitHubFullName,
  /** The person took our suggestion. */
  fromSuggestion: z.boolean().optional(),
});
export type ProjectRepositoryLinked = z.infer<typeof ProjectRepositoryLinked>;
