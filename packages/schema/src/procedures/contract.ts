import type { z } from "zod";
import { agentProcedures } from "./agents.ts";
import { attachmentProcedures } from "./attachments.ts";
import { attentionProcedures } from "./attention.ts";
import { authProcedures } from "./auth.ts";
import { briefProcedures } from "./briefs.ts";
import { costProcedures } from "./costs.ts";
import { decisionProcedures } from "./decisions.ts";
import { deviceProcedures } from "./devices.ts";
import { docProcedures } from "./docs.ts";
import { githubProcedures } from "./github.ts";
import { graphProcedures } from "./graph.ts";
import { healthProcedures } from "./health.ts";
import { inboxProcedures } from "./inbox.ts";
import { integrationProcedures } from "./integrations.ts";
import { issueProcedures } from "./issues.ts";
import { itemProcedures } from "./items.ts";
import { captureProcedures } from "./machine/capture.ts";
import { commitProcedures } from "./machine/commits.ts";
import { issueShareProcedures } from "./machine/issue-share.ts";
import { knowledgeProcedures } from "./machine/knowledge.ts";
import { localTeamProcedures } from "./machine/local-teams.ts";
import { logProcedures } from "./machine/log.ts";
import { noteProcedures } from "./machine/notes.ts";
import { machineRuntimeProcedures } from "./machine/runtimes.ts";
import { memoryProcedures } from "./memory.ts";
import { metaProcedures } from "./meta.ts";
import { modelKeyProcedures } from "./model-keys.ts";
import { peopleProcedures } from "./people.ts";
import { principalProcedures } from "./principals.ts";
import type { Procedure } from "./procedure.ts";
import { projectProcedures } from "./projects.ts";
import { realtimeProcedures } from "./realtime.ts";
import { repositoryProcedures } from "./repositories.ts";
import { runtimeProcedures } from "./runtimes.ts";
import { searchProcedures } from "./search.ts";
import { sessionProcedures } from "./sessions.ts";
import { settingsProcedures } from "./settings.ts";
import { teamProcedures } from "./teams.ts";
import { terminalProcedures } from "./terminal.ts";
import { toolProcedures } from "./tools.ts";
import { viewProcedures } from "./views.ts";
import { wendrelProcedures } from "./wendrel.ts";
import { workspaceProcedures } from "./workspace.ts";

/** Every procedure under `/trpc`: what windows and tools may call. */
export const contract = {
  ...agentProcedures,
  ...attachmentProcedures,
  ...attentionProcedures,
  ...authProcedures,
  ...briefProcedures,
  ...decisionProcedures,
  ...costProcedures,
  ...deviceProcedures,
  ...docProcedures,
  ...githubProcedures,
  ...graphProcedures,
  ...healthProcedures,
  ...inboxProcedures,
  ...integrationProcedures,
  ...issueProcedures,
  ...itemProcedures,
  ...memoryProcedures,
  ...metaProcedures,
  ...modelKeyProcedures,
  ...peopleProcedures,
  ...principalProcedures,
  ...projectProcedures,
  ...realtimeProcedures,
  ...repositoryProcedures,
  ...runtimeProcedures,
  ...searchProcedures,
  ...sessionProcedures,
  ...settingsProcedures,
  ...teamProcedures,
  ...terminalProcedures,
  ...toolProcedures,
  ...viewProcedures,
  ...wendrelProcedures,
  ...workspaceProcedures,
};

/** Every procedure under `/machine/trpc`: what capture, the tool and a machine's runtime call. */
export const machineContract = {
  ...captureProcedures,
  ...commitProcedures,
  ...issueShareProcedures,
  ...knowledgeProcedures,
  ...localTeamProcedures,
  ...logProcedures,
  ...machineRuntimeProcedures,
  ...noteProcedures,
};

export type Contract = typeof contract;
export type MachineContract = typeof machineContract;

/** The dotted paths of a contract, or those of one kind. */
export type PathOf<C, Kind extends "query" | "mutation" = "query" | "mutation"> = {
  [Path in keyof C & string]: C[Path] extends { kind: Kind } ? Path : never;
}[keyof C & string];

/** The queries that travel alone. */
export type UnbatchedPath<C> = {
  [Path in keyof C & string]: C[Path] extends { neverBatched: true } ? Path : never;
}[keyof C & string];

/** What a caller passes: `PathInput<Contract, "sessions.list">`. */
export type PathInput<C, Path extends keyof C> =
  C[Path] extends Procedure<"query" | "mutation", infer Input, unknown> ? z.input<Input> : never;

/** An input that may be left out may also be left out of the call. */
export type CallArguments<Input, Options = never> = undefined extends Input
  ? [input?: Input, options?: Options]
  : [input: Input, options?: Options];

/** A path known only at run time. A path written in the code must be one of the contract. */
export type AnyPath<Path extends string> = string extends Path ? Path : never;

/** What a caller gets back: `PathAnswer<Contract, "sessions.list">`. */
export type PathAnswer<C, Path extends keyof C> =
  C[Path] extends Procedure<"query" | "mutation", z.ZodType, infer Answer> ? Answer : never;
