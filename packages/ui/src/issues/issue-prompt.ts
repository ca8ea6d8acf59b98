interface PromptIssue {
  ref: string;
  title: string;
  /** Markdown. */
  description?: string | null;
}

/** With what an agent starts on one issue. */
export function draftIssuePrompt(
  { ref, title, description }: PromptIssue,
  decisions: readonly string[] = [],
): string {
  const scope = description?.trim();
  const goal = scope
    ? `Goal: resolve the issue as described below and meet its acceptance criteria.\n\n${scope}`
    : "Goal: resolve the issue as titled. It has no description yet, so confirm the scope before large changes.";
  const context = ["Context from Knowledge:", ...decisions.map((said) => `- Decision: ${said}`)];
  return [
    `${title} (${ref}).`,
    goal,
    ...(decisions.length > 0 ? [context.join("\n")] : []),
    "Run the relevant tests before opening a PR. Ask before changing public APIs or adding migrations.",
  ].join("\n\n");
}

/** With what an agent starts on several issues at once. */
export const dispatchPrompt = (issues: readonly PromptIssue[]): string =>
  issues.map(({ ref, title }) => `${ref}: ${title}`).join("\n");
