import { z } from "zod";
import { count, filled, trimmed } from "./events/fields.ts";

export const StandardAction = z.enum(["edit", "command", "migration"]);
export type StandardAction = z.infer<typeof StandardAction>;

/** "warn" tells the agent and the person, and lets the action run. */
export const StandardSeverity = z.enum(["warn", "block"]);
export type StandardSeverity = z.infer<typeof StandardSeverity>;

/** The rule's file name, under which it is counted and cited. */
export const StandardId = z
  .string()
  .regex(
    /^[a-z0-9][a-z0-9-]{0,63}$/,
    "id must be lowercase letters, digits and dashes (at most 64)",
  );

/** Without a "/" it matches a file name at any depth. */
const PathGlob = z
  .string()
  .min(1)
  .max(300)
  .refine(
    (glob) => !glob.startsWith("/") && !glob.split("/").includes(".."),
    "a path glob is relative to the repo root, without '..'",
  );

/** It may be found anywhere in a command. */
const CommandPattern = z
  .string()
  .min(1)
  .max(300)
  .refine(isRegularExpression, "a command pattern must be a valid regular expression");

const ApprovalDate = z
  .string()
  .refine(
    (date) => /^\d{4}-\d{2}-\d{2}(?:T|$)/.test(date) && !Number.isNaN(Date.parse(date)),
    "approved-at must be a date such as 2026-10-30",
  );

/** An empty list of paths or file types means any. */
export const StandardAppliesTo = z.strictObject({
  paths: z.array(PathGlob).max(50).default([]),
  fileTypes: z
    .array(z.string().regex(/^[A-Za-z0-9]{1,16}$/, "a file type is an extension without the dot"))
    .max(50)
    .default([]),
  actions: z
    .array(StandardAction)
    .min(1, "applies-to.actions needs at least one of edit, command, migration")
    .max(3),
  commands: z.array(CommandPattern).max(50).default([]),
});
export type StandardAppliesTo = z.infer<typeof StandardAppliesTo>;

/** The rule is followed when the session also touched one of these files, such as a test. */
export const StandardRequires = z.strictObject({ touched: z.array(PathGlob).min(1).max(50) });
export type StandardRequires = z.infer<typeof StandardRequires>;

/** The head of a rule's file. */
export const StandardFrontmatter = z
  .strictObject({
    id: StandardId,
    title: trimmed(1, 200),
    severity: StandardSeverity,
    appliesTo: StandardAppliesTo,
    /** Without it the rule catches every action that it applies to. */
    requires: StandardRequires.optional(),
    approvedBy: trimmed(1, 200),
    approvedAt: ApprovalDate,
    /** Where the rule came from: sessions, events, pull requests, links. */
    sources: z.array(trimmed(1, 500)).max(20).default([]),
    /** What to do when the rule catches an action. */
    proceed: trimmed(1, 1000).optional(),
  })
  .superRefine(({ severity, proceed, appliesTo }, context) => {
    if (severity === "block" && !proceed) {
      context.addIssue({
        code: "custom",
        path: ["proceed"],
        message: "a block rule must say how to proceed",
      });
    }
    if (appliesTo.actions.includes("command") && appliesTo.commands.length === 0) {
      context.addIssue({
        code: "custom",
        path: ["appliesTo", "commands"],
        message: "a command rule needs applies-to.commands",
      });
    }
  });
export type StandardFrontmatter = z.infer<typeof StandardFrontmatter>;

/** From this code repository, or from the team's memory repository. */
export const StandardScope = z.enum(["repo", "team"]);
export type StandardScope = z.infer<typeof StandardScope>;

export const LoadedStandard = z.object({
  rule: StandardFrontmatter,
  /** The Markdown after the head. */
  body: z.string().trim(),
  scope: StandardScope,
  /** Relative to its repository: ".quillmere/standards/retry.md". */
  path: filled,
});
export type LoadedStandard = z.infer<typeof LoadedStandard>;

export const StandardLoadError = z.object({ scope: StandardScope, path: filled, message: filled });
export type StandardLoadError = z.infer<typeof StandardLoadError>;

export const StandardVerdict = z.enum(["followed", "warned", "blocked"]);
export type StandardVerdict = z.infer<typeof StandardVerdict>;

/** How often a rule reached an agent, and what came of it. */
export const StandardCounts = z.object({
  delivered: count,
  followed: count,
  warned: count,
  blocked: count,
  lastAt: z.string().nullable(),
});
export type StandardCounts = z.infer<typeof StandardCounts>;

/** This computer's counts, in a file that only its owner reads. They are never sent. */
export const StandardCountsFile = z.object({
  v: z.literal(1),
  since: z.string(),
  rules: z.record(StandardId, StandardCounts),
});
export type StandardCountsFile = z.infer<typeof StandardCountsFile>;

function isRegularExpression(pattern: string): boolean {
  try {
    new RegExp(pattern);
    return true;
  } catch {
    return false;
  }
}
