import { isFields } from "@quillmere/ui/live/fields.ts";
import type { DesktopApi } from "../../lib/procedures.ts";

/** Questions to begin with, about an issue that needs somebody when there is one. Never fails. */
export async function suggestionsFor(api: DesktopApi, hasCloud: boolean): Promise<string[]> {
  const issue = (await openIssue(api, { assignee: "none" })) ?? (await openIssue(api));
  const aboutIssue = issue
    ? [
        `What is blocking ${issue}?`,
        `Who should take ${issue}?`,
        ...(hasCloud ? [`Put an agent on ${issue} in the cloud`] : []),
      ]
    : [];
  return ["Catch me up", ...aboutIssue, "What needs my attention?"];
}

/** Its reference: "FER-130". */
async function openIssue(api: DesktopApi, filter?: object): Promise<string | undefined> {
  const input = { statusGroup: "open", ...filter, limit: 1 };
  const answer = await api.mutate("tools.invoke", { name: "list_issues", input }).catch(() => {});
  const issues = answer?.ok ? answer.output.issues : undefined;
  const first: unknown = Array.isArray(issues) ? issues[0] : undefined;
  return isFields(first) && typeof first.ref === "string" ? first.ref : undefined;
}
