/*
 * Answers for projects from the read models and changes them by appending events. Handlers look
 * the project up through `projectOf` first, so an unknown id ends in a refusal before anything is
 * appended. Archiving and updating append only when something differs.
 */
import { randomUUID } from "node:crypto";
import type { Project } from "@quillmere/schema/procedures/projects.ts";
import type { WriteContext } from "../context.ts";
import type { ReadContext } from "../read-context.ts";
import { issuesIn } from "../read-models/issue-rows.ts";
import { projectRow, projectRows } from "../read-models/projects.ts";
import { knownPrincipals } from "../read-models/rosters.ts";
import { notFound } from "../refusal.ts";
import type { Router } from "./router.ts";

export const projectsRouter: Router = {
  reader: {
    "projects.detail": (context, { entityId }) => ({
      project: projectOf(context, entityId),
      ...issuesIn(context, entityId),
    }),
    "projects.list": projectRows,
  },
  writer: {
    "projects.archive": (context, { entityId, archived }) => {
      // Archiving what is archived already adds no event, so the call can be repeated.
      if (projectOf(context, entityId).archived !== archived) {
        context.append("quillmere.project.archived", { projectId: entityId, archived });
      }
      return null;
    },
    "projects.create": (context, { name, description, hue, leadPrincipalIds }) => {
      const projectId = randomUUID();
      // The ids are resolved before the append, so an unknown lead stops the creation.
      const leads = knownPrincipals(context, leadPrincipalIds);
      context.append("quillmere.project.created", {
        projectId,
        name,
        hue,
        leads,
        ...(leads[0] && { lead: leads[0] }),
        ...(description && { description }),
      });
      // Reads the project back from the read model, which relies on the append above having taken
      // effect already.
      return projectOf(context, projectId);
    },
    "projects.remove": (context, { entityId }) => {
      // The name goes into the event, and the lookup also refuses an unknown id.
      const { name } = projectOf(context, entityId);
      context.append("quillmere.project.deleted", { projectId: entityId, name });
      return null;
    },
    "projects.update": (context, { entityId, name, description, hue, leadPrincipalIds }) => {
      const known = projectOf(context, entityId);
      const leads = known.leads.map(({ id }) => id);
      // Holds only what differs. A stored null description equals "", and a missing `hue` means no
      // change. Leads are compared in order, so swapping two of them is a change.
      const changes = {
        ...(name !== known.name && { name }),
        ...(description !== (known.description ?? "") && { description }),
        ...(hue !== undefined && hue !== known.hue && { hue }),
        ...(leadPrincipalIds.join() !== leads.join() && leadsFrom(context, leadPrincipalIds)),
      };
      if (Object.keys(changes).length > 0) {
        context.append("quillmere.project.updated", { projectId: entityId, ...changes });
      }
      return null;
    },
  },
};

function projectOf(context: ReadContext, id: string): Project {
  const project = projectRow(context, id);
  if (!project) throw notFound();
  return project;
}

/** The first lead also stands alone, for readers from before the list. */
function leadsFrom(context: WriteContext, ids: readonly string[]) {
  // With no ids left `lead` is null, which clears the old one; creation leaves the field out
  // instead.
  const leads = knownPrincipals(context, ids);
  return { leads, lead: leads[0] ?? null };
}
