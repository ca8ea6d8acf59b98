import type { WendrelProposal, WendrelRef } from "@quillmere/schema/assistant.ts";
import { z } from "zod";
import type { WriteContext } from "../context.ts";
import { createDoc } from "../docs/doc-writes.ts";
import { editDoc } from "../docs/live-text.ts";
import { saveDoc } from "../docs/versions.ts";
import { assignItem, createItem, updateItem } from "../issues/item-writes.ts";
import { issueRow } from "../read-models/issue-rows.ts";
import { docRef, issueRef } from "./refs.ts";

interface Made {
  created: WendrelRef[];
}

const NewIssue = z.object({ title: z.string(), description: z.string().optional() });
const Assignment = z.object({ entityId: z.guid(), assigneePrincipalId: z.guid().optional() });
const NewDoc = z.object({ title: z.string(), text: z.string() });

export function createProposedIssue(
  context: WriteContext,
  _conversationId: string,
  { input }: WendrelProposal,
): Made {
  const { title, description } = NewIssue.parse(input);
  const { entityId } = createItem(context, { title });
  if (description) updateItem(context, { entityId, description });
  const issue = issueRow(context, entityId);
  return { created: issue ? [issueRef(issue)] : [] };
}

export function assignAsProposed(
  context: WriteContext,
  _conversationId: string,
  { input }: WendrelProposal,
): Made {
  const { entityId, assigneePrincipalId = null } = Assignment.parse(input);
  assignItem(context, { entityId, assigneePrincipalId });
  return { created: [] };
}

export function saveProposedDoc(
  context: WriteContext,
  _conversationId: string,
  { proposalId, input }: WendrelProposal,
): Made {
  const { title, text } = NewDoc.parse(input);
  const doc = createDoc(context, { title });
  const { entityId } = doc;
  editDoc(context, { entityId, revision: 0, op: [text], clientOpId: proposalId });
  saveDoc(context, { entityId });
  return { created: [docRef(doc)] };
}
