import { z } from "zod";
import { Refusal } from "../../refusal.ts";
import { tells } from "../reads/read.ts";
import { issueRef, personRef } from "../refs.ts";
import { offer } from "./offer.ts";

export const draftIssue = offer({
  description: "Proposes a new issue.",
  input: z.object({
    title: z.string().trim().min(1).max(500),
    description: z.string().trim().max(20_000).optional().describe("Markdown."),
  }),
  make: async (_ask, { title, description }) => ({
    input: { title, description },
    card: {
      title: "Create an issue",
      fields: [{ label: "Title", value: title }],
      ...(description && { body: { label: "Description", text: description } }),
    },
  }),
});

export const assignIssue = offer({
  description: "Proposes to give an issue to a person, or to nobody.",
  input: z.object({
    ref: z.string().min(1).max(100).describe("The issue's ref."),
    assignee: z.string().min(1).max(200).describe('A person\'s id or name, "me" or "none".'),
  }),
  make: async (ask, { ref, assignee }) => {
    const { issue } = await ask("issues.detail", { entityId: ref });
    if (!issue.writable) {
      const sentence = `${issue.ref} belongs to its tracker. Only there can it be assigned.`;
      throw new Refusal("PRECONDITION_FAILED", sentence);
    }
    const field = { label: "Issue", value: `${issue.ref} ${issue.title}`, ref: issueRef(issue) };
    const input = { entityId: issue.entityId };
    if (assignee === "none") {
      const fields = [field, { label: "Assignee", value: "Nobody" }];
      return { input, card: { title: `Unassign ${issue.ref}`, fields } };
    }
    const { principalId: me } = await ask("principals.me", undefined);
    const people = (await ask("people.list", undefined)).filter(({ member }) => member);
    const wanted = assignee === "me" ? me : assignee;
    const person =
      people.find(({ principalId }) => principalId === wanted) ??
      people.find(({ displayName }) => displayName && tells(wanted, displayName));
    if (!person) throw new Refusal("BAD_REQUEST", "No member of this workspace is called that.");
    const cited = personRef(person);
    return {
      input: { ...input, assigneePrincipalId: person.principalId },
      card: {
        title: `Give ${issue.ref} to ${cited.label}`,
        fields: [field, { label: "Assignee", value: cited.label, ref: cited }],
      },
    };
  },
});
